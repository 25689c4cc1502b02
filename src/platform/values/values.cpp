/*
 * Implements the dictionary and the checked casts of value objects. Entries stay in the order in
 * which their keys were first put, and are found by a linear scan that compares atoms by pointer.
 * The casts return a further reference to the same object, so a change made through it is seen by
 * every owner.
 */
#include "platform/values/values.h"

#include <algorithm>

namespace tovk {
namespace {

template <class Kind>
TAVRef<Kind> downcast(const CVYSObject& value, bool quiet, const char* message) {
  // A null value also gives null here, and so latches the error unless `quiet`.
  auto* found = dynamic_cast<Kind*>(value.get());
  if (!found && !quiet) TAVLatchError(CTAVError(message));
  return found;
}

}  // namespace

void VYSDict::Put(CTAVStringAtom key, CVYSObject value) {
  auto found = std::ranges::find(entries, key, &decltype(entries)::value_type::first);
  if (found == entries.end()) {
    entries.emplace_back(std::move(key), std::move(value));
  } else {
    // Only the value is replaced; the entry keeps its place.
    found->second = std::move(value);
  }
}

CVYSObject VYSDict::Get(const CTAVStringAtom& key) const {
  auto found = std::ranges::find(entries, key, &decltype(entries)::value_type::first);
  return found == entries.end() ? CVYSObject() : found->second;
}

TAVRef<VYSArray> IsVYSArray(const CVYSObject& value, bool quiet) {
  return downcast<VYSArray>(value, quiet, "downcast from CVYSObject to CVYSArray failed");
}

TAVRef<VYSDict> IsVYSDict(const CVYSObject& value, bool quiet) {
  return downcast<VYSDict>(value, quiet, "downcast from CVYSObject to CVYSDict failed");
}

}  // namespace tovk
