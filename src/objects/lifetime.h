/* The lifetime of objects. Nothing counts references: an object lives until it is destroyed or its
 * document closes. A client acquires what must survive the library's own clean-up. */
#pragma once

#include "objects/xref/object_table.h"

namespace tovk {

/* Holds an object: acquires it (KelObjAcquire) on construction and releases it on destruction. */
class KelObjHolder {
 public:
  explicit KelObjHolder(KelObj obj);
  KelObjHolder(const KelObjHolder& other) : KelObjHolder(other.obj_) {}
  KelObjHolder& operator=(const KelObjHolder& other);
  ~KelObjHolder();
  KelObj Get() const { return obj_; }

 private:
  KelObj obj_;
};

void KelObjEntryDestroy(KelObjEntry* entry);
/* Destroys the object, its direct contents, and the indirect objects that it refers to (but not what those
 * refer to). */
void KelObjDestroyDeep(KelObj obj);
/* Destroys the direct objects inside that nobody has acquired; with `destroy`, the object itself too. */
void KelObjDestroyUnacquired(KelObj obj, bool destroy);

/* Drops a value that was read from the file and not changed since, with the direct objects inside. It is read
 * again when it is needed, from where `state` and `place` say. */
void KelObjEntryForget(KelIndirectEntry* entry, KelLoadState state, uint64_t place);

/* The dictionary, array or stream that holds a direct object; null for none. */
KelObj KelObjGetContainer(KelObj obj);
/* Records `container` as the holder of a direct value that was just made for it, without any checks. */
inline void KelObjSetContainer(KelObj value, const KelObjEntry* container) {
  if (KelObjIsDirectTableHeld(value)) KelObjGetEntry(value.value)->container = container->id;
}
/* Ties a direct value to the container that will hold it, or detaches it when that is null. A value has
 * one container: `strict` raises even for the same one again. */
void KelObjAdoptIntoContainer(KelObj* value, KelObj container, bool strict);

}  // namespace tovk
