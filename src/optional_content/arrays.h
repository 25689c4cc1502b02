/* Helpers that edit the arrays of optional content. Except when appending, an object that is not an array
 * is treated as an empty array. */
#pragma once

#include "objects/type_tests.h"

namespace tovk {

/* Whether `a` and `b` refer to one and the same dictionary, array or stream. Loads neither object. */
inline bool sameObject(KelObj a, KelObj b) {
  return KelObjHasEntry(a) && KelObjHasEntry(b) && KelObjIdentity(a) == KelObjIdentity(b);
}

/* Both return the entry, first storing a new direct one if it is missing or of another type. */
KelObj OCDictGetOrCreateArray(KelObj dict, BXAtom key);
KelObj OCDictGetOrCreateDict(KelObj dict, BXAtom key);

/* Returns `value` ready to be stored in an array or dictionary: itself, or a copy if it is a direct object
 * that already has a container. */
KelObj storable(KelObj value);
/* Returns a direct copy of a dictionary or array, which can be edited without affecting a shared original. */
KelObj directCopyOf(KelObj container);

bool OCArrayContains(KelObj array, KelObj dict);
void OCArrayAppend(KelObj array, KelObj value);
void OCArrayAddUnique(KelObj array, KelObj dict);
void OCArrayRemoveAll(KelObj array, KelObj dict);

/* These two also process all nested arrays, each once. */
void OCArrayTreeRemove(KelObj array, KelObj dict);
void OCArrayReplaceAll(KelObj array, KelObj dict, KelObj replacement);

}  // namespace tovk
