/*
 * Keeps attached pointers in the order of registration and, when the object dies, passes them in
 * that order to their destroy procedures.
 */
#include "platform/tav/object.h"

namespace tovk {

TAVObject::~TAVObject() {
  for (const Instance& instance : instances_)
    if (instance.destroy) instance.destroy(instance.pointer);
}

void TAVObject::RegisterInstance(CTAVStringAtom key, void* instance, void (*destroy)(void*)) {
  instances_.push_back({std::move(key), instance, destroy});
}

// If a key was registered twice, this finds the first pointer, but both are destroyed.
void* TAVObject::NGetInstance(const CTAVStringAtom& key) const {
  for (const Instance& instance : instances_)
    if (instance.key == key) return instance.pointer;
  return nullptr;
}

}  // namespace tovk
