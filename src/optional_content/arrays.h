/* Helpers that edit the arrays of optional content. An object that is not an array is treated as an empty
 * array. */
#pragma once

#include "objects/entries.h"

namespace tovk {

/* Like ensureDict, but a stream serves as the dictionary too, as it does when optional content is read. */
KelObj OCDictGetOrCreateDict(KelObj dict, BXAtom key);

bool OCArrayContains(KelObj array, KelObj dict);
void OCArrayAddUnique(KelObj array, KelObj dict);
void OCArrayRemoveAll(KelObj array, KelObj dict);

/* These two also process all nested arrays, each once. */
void OCArrayTreeRemove(KelObj array, KelObj dict);
void OCArrayReplaceAll(KelObj array, KelObj dict, KelObj replacement);

}  // namespace tovk
