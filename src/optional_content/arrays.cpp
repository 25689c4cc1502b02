#include "optional_content/arrays.h"

#include "objects/walks/guarded_walks.h"

namespace tovk {
namespace {

/* Calls `edit` for an array and for every array nested in it. */
template <class Edit>
void editNestedArrays(KelObj root, Edit&& edit) {
  if (!isArray(root)) return;
  walkTree(root, [&](KelObj array, Vector<KelObj>& nested) {
    edit(array);
    for (KelObj element : elementsOf(array)) {
      if (isArray(element)) nested.push_back(element);
    }
    return true;
  });
}

}  // namespace

KelObj OCDictGetOrCreateDict(KelObj dict, BXAtom key) {
  const KelObj entry = KelDictGet(dict, key);
  return isDictOrStream(entry) ? entry : ensureDict(dict, key);
}

bool OCArrayContains(KelObj array, KelObj dict) {
  for (KelObj element : elementsOf(array)) {
    if (sameObject(element, dict)) return true;
  }
  return false;
}

void OCArrayAddUnique(KelObj array, KelObj dict) {
  if (!OCArrayContains(array, dict)) append(array, dict);
}

void OCArrayRemoveAll(KelObj array, KelObj dict) {
  for (int32_t i = lengthOf(array) - 1; i >= 0; --i) {
    if (sameObject(KelArrayGet(array, i), dict)) KelArrayRemoveNth(array, i);
  }
}

void OCArrayTreeRemove(KelObj root, KelObj dict) {
  editNestedArrays(root, [&](KelObj array) { OCArrayRemoveAll(array, dict); });
}

void OCArrayReplaceAll(KelObj root, KelObj dict, KelObj replacement) {
  editNestedArrays(root, [&](KelObj array) {
    for (int32_t i = 0; i < lengthOf(array); ++i) {
      if (sameObject(KelArrayGet(array, i), dict)) KelArrayPut(array, i, replacement);
    }
  });
}

}  // namespace tovk
