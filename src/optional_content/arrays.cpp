/*
 * Adds, removes and replaces the dictionaries of optional content groups in arrays. The array
 * functions work from the indices that placesOf finds. OCArrayTreeRemove and OCArrayReplaceAll
 * also reach nested arrays, through editNestedArrays, while OCArrayAddUnique and OCArrayRemoveAll
 * handle just the array they get.
 */
#include "optional_content/arrays.h"

#include <algorithm>

#include "objects/array.h"
#include "objects/walks/guarded_walks.h"

namespace tovk {
namespace {

/* Calls `edit` for an array and for every array nested in it. */
template <class Edit>
void editNestedArrays(KelObj root, Edit&& edit) {
  if (!isArray(root)) return;
  // Nested arrays are collected after the edit, so the walk continues with what the edit left in
  // the array.
  walkTree(root, [&](KelObj array, Vector<KelObj>& nested) {
    edit(array);
    for (KelObj element : elementsOf(array)) {
      if (isArray(element)) nested.push_back(element);
    }
    return true;
  });
}

/* None for the null object, which is the dictionary of a destroyed group. */
Vector<int32_t> placesOf(KelObj dict, KelObj array) {
  return isArray(array) && !isNull(dict) ? KelArrayIndicesOf(array, dict) : Vector<int32_t>();
}

}  // namespace

KelObj OCDictGetOrCreateDict(KelObj dict, BXAtom key) {
  const KelObj entry = KelDictGet(dict, key);
  return isDictOrStream(entry) ? entry : ensureDict(dict, key);
}

bool OCArrayContains(KelObj array, KelObj dict) { return !placesOf(dict, array).empty(); }

void OCArrayAddUnique(KelObj array, KelObj dict) {
  if (!OCArrayContains(array, dict)) append(array, dict);
}

void OCArrayRemoveAll(KelObj array, KelObj dict) {
  const Vector<int32_t> places = placesOf(dict, array);
  // Goes from the back, since a removal moves later elements down: with places 1 and 3, removing 1
  // first would leave the other at 2.
  std::for_each(places.rbegin(), places.rend(), [&](int32_t index) { KelArrayRemoveNth(array, index); });
}

void OCArrayTreeRemove(KelObj root, KelObj dict) {
  editNestedArrays(root, [&](KelObj array) { OCArrayRemoveAll(array, dict); });
}

void OCArrayReplaceAll(KelObj root, KelObj dict, KelObj replacement) {
  editNestedArrays(root, [&](KelObj array) {
    for (int32_t index : placesOf(dict, array)) KelArrayPut(array, index, replacement);
  });
}

}  // namespace tovk
