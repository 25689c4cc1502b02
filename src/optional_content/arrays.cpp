#include "optional_content/arrays.h"

#include "objects/dictionary.h"
#include "objects/lifetime.h"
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

KelObj OCDictGetOrCreateArray(KelObj dict, BXAtom key) {
  if (!isArray(KelDictGet(dict, key))) KelDictPut(dict, key, KelNewArray(KelObjGetDoc(dict), false, 0));
  return KelDictGet(dict, key);
}

KelObj OCDictGetOrCreateDict(KelObj dict, BXAtom key) {
  if (!isDictOrStream(KelDictGet(dict, key))) KelDictPut(dict, key, KelNewDict(KelObjGetDoc(dict), false, 0));
  return KelDictGet(dict, key);
}

KelObj storable(KelObj value) {
  return KelObjIsNullValue(KelObjGetContainer(value)) ? value : KelObjCopy(value, KelObjGetDoc(value), false);
}

KelObj directCopyOf(KelObj container) {
  const KelDoc doc = KelObjGetDoc(container);
  if (isArray(container)) {
    const KelObj copy = KelNewArray(doc, false, KelArrayLength(container));
    for (KelObj element : elementsOf(container)) OCArrayAppend(copy, storable(element));
    return copy;
  }
  const KelObj copy = KelNewDict(doc, false, 0);
  for (const KelDictItem& item : KelDictItems(container))
    KelDictPutKey(copy, KelNameFromKey(doc, item.key), storable(item.value));
  return copy;
}

bool OCArrayContains(KelObj array, KelObj dict) {
  for (KelObj element : elementsOf(array)) {
    if (sameObject(element, dict)) return true;
  }
  return false;
}

void OCArrayAppend(KelObj array, KelObj value) { KelArrayPut(array, KelArrayLength(array), value); }

void OCArrayAddUnique(KelObj array, KelObj dict) {
  if (!OCArrayContains(array, dict)) OCArrayAppend(array, dict);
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
