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

/* Frees the entry and raises its generation. Raises objectRefuses when it is locked or acquired. */
void KelObjEntryDestroy(KelObjEntry* entry);
/* Destroys the object, its direct contents, and the indirect objects that it refers to (but not what those
 * refer to). */
void KelObjDestroyDeep(KelObj obj);
/* Destroys the direct objects inside `obj` that nobody has acquired; with `destroy`, `obj` too. Does
 * nothing if `obj` is acquired. */
void KelObjDestroyUnacquired(KelObj obj, bool destroy);

/* Drops a value that was read from the file and not changed since, with the direct objects inside. The
 * entry gets the load state `state` and the file offset `place`, so that the value is read again when
 * needed. */
void KelObjEntryForget(KelIndirectEntry* entry, KelLoadState state, uint64_t place);

/* The dictionary, array or stream that holds a direct object; null for none. */
KelObj KelObjGetContainer(KelObj obj);
/* Records `container` as the holder of a direct value that was just made for it, without any checks. */
inline void KelObjSetContainer(KelObj value, const KelObjEntry* container) {
  if (KelObjIsDirectTableHeld(value)) KelObjGetEntry(value.value)->container = container->id;
}
/* Records `container` as the holder of the direct object `*value`; a null `container` detaches the object.
 * Raises if the object has another container already. With `strict`, also raises if it has this container
 * already, or would contain itself. */
void KelObjAdoptIntoContainer(KelObj* value, KelObj container, bool strict);

}  // namespace tovk
