/* Storing plain values in dictionaries and arrays, and objects that may already be stored elsewhere.
 *
 * A direct object belongs to one container; storing it in a second one raises. Reading is in type_tests.h. */
#pragma once

#include <string_view>

#include "objects/type_tests.h"
#include "support/memory.h"

namespace tovk {

/* A direct string. */
KelObj newString(KelDoc doc, std::string_view bytes);

/* Each stores a new direct value. */
void putName(KelObj dict, BXAtom key, BXAtom name);
void putString(KelObj dict, BXAtom key, std::string_view bytes);
void putInteger(KelObj dict, BXAtom key, int32_t value);
void putBoolean(KelObj dict, BXAtom key, bool value);

void append(KelObj array, KelObj value);

/* These return the dictionary and the array under `key`. When there is none, a new empty one replaces
 * whatever is stored there, a stream too. */
KelObj ensureDict(KelObj dict, BXAtom key);
KelObj ensureArray(KelObj dict, BXAtom key, bool indirect = false);

/* Returns `value` ready to be stored in a container of its document: itself, or a copy if it is a direct
 * object that already has a container. */
KelObj storable(KelObj value);
/* Returns a direct copy of a dictionary or array, which can be edited without affecting a shared original. */
KelObj directCopyOf(KelObj container);

/* Whether `a` and `b` refer to one and the same dictionary, array or stream. Loads neither object. */
inline bool sameObject(KelObj a, KelObj b) {
  return KelObjHasEntry(a) && KelObjHasEntry(b) && KelObjIdentity(a) == KelObjIdentity(b);
}

/* While this guard lives, changes to the document do not mark it as modified. */
class PDEKelDocDirtyGuard : NotCopied {
 public:
  explicit PDEKelDocDirtyGuard(KelDoc doc); /* `doc` may be null */
  ~PDEKelDocDirtyGuard();

 private:
  KelDoc doc_;
  bool wasDirty_;
};

}  // namespace tovk
