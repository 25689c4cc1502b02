/* Editing the arrays of optional content. Whatever is not an array counts as an empty one, except where
 * something is added to it. */
#pragma once

#include "objects/type_tests.h"

namespace tovk {

/* Whether both are the same dictionary, array or stream. Neither is loaded. */
inline bool sameObject(KelObj a, KelObj b) {
  return KelObjHasEntry(a) && KelObjHasEntry(b) && KelObjIdentity(a) == KelObjIdentity(b);
}

/* The entry, after replacing it by a new direct one if it is missing or of another type. */
KelObj OCDictGetOrCreateArray(KelObj dict, BXAtom key);
KelObj OCDictGetOrCreateDict(KelObj dict, BXAtom key);

/* The value itself, or a copy when it is direct and already has a container. */
KelObj storable(KelObj value);
/* A direct dictionary or array with the same content, to be edited without touching a shared one. */
KelObj directCopyOf(KelObj container);

bool OCArrayContains(KelObj array, KelObj dict);
void OCArrayAppend(KelObj array, KelObj value);
void OCArrayAddUnique(KelObj array, KelObj dict);
void OCArrayRemoveAll(KelObj array, KelObj dict);

/* These two also reach all nested arrays, each once. */
void OCArrayTreeRemove(KelObj array, KelObj dict);
void OCArrayReplaceAll(KelObj array, KelObj dict, KelObj replacement);

}  // namespace tovk
