/*
 * Treats a dictionary entry as a list of values, whether it holds nothing, one bare value or an
 * array. The first value inserted is stored bare, and a second one wraps both in an array. Removal
 * collapses the array again once at most one element is left, so callers use the same indexes for
 * either form.
 */
#include "document/structure/values.h"

#include <algorithm>

#include "objects/array.h"
#include "objects/dictionary.h"
#include "objects/lifetime.h"
#include "objects/type_tests.h"

namespace tovk {

void requireStorable(KelObj holder, KelObj value) {
  if (!KelObjHasEntry(value)) return;
  require(KelObjGetDoc(value) == KelObjGetDoc(holder), err::hasContainer);
  require(KelObjIsNullValue(KelObjGetContainer(value)), err::hasContainer);
}

Vector<BXAtom> keysOf(KelObj dict) {
  Vector<BXAtom> keys;
  for (const KelDictItem& item : KelDictItems(dict))
    keys.push_back(KelNameValue(KelNameFromKey(KelObjGetDoc(dict), item.key)));
  return keys;
}

int32_t PDSDictCountValues(KelObj dict, BXAtom key) {
  const KelObj entry = entryOf(dict, key);
  // A bare value gives 1 and a null entry 0, from the bool; an empty array also gives 0.
  return isArray(entry) ? KelArrayLength(entry) : !isNull(entry);
}

KelObj PDSDictGetNthValue(KelObj dict, BXAtom key, int32_t index) {
  const KelObj entry = entryOf(dict, key);
  if (isArray(entry)) return index < 0 ? kelNullObj : KelArrayGet(entry, index);
  return index == 0 ? entry : kelNullObj;
}

int32_t PDSDictFindValue(KelObj dict, BXAtom key, KelObj value) {
  const KelObj entry = entryOf(dict, key);
  if (isArray(entry)) return KelArrayIndexOf(entry, value);
  // A null entry gives -1 even when `value` is null too.
  return !isNull(entry) && KelObjEqual(entry, value) ? 0 : -1;
}

/* A direct value can have only one container. So the array replaces the old value in `dict` before that
 * value is put into the array. */
KelObj PDSDictMakeArray(KelObj dict, BXAtom key) {
  const KelObj old = KelDictGet(dict, key);
  if (isArray(old)) return old;
  const KelObj array = KelNewArray(KelObjGetDoc(dict), false, 2);
  KelDictPut(dict, key, array);
  if (!isNull(old)) KelArrayPut(array, 0, old);
  return array;
}

void PDSDictCollapseArray(KelObj dict, BXAtom key) {
  const KelObj array = KelDictGet(dict, key);
  if (!isArray(array) || KelArrayLength(array) > 1) return;
  const KelObj only = KelArrayGet(array, 0);
  if (isArray(only)) return; /* the inner array would be read as several values */
  // A direct element must leave the array before the dictionary can become its container.
  if (KelObjIsDirectTableHeld(only)) KelArrayRemoveNth(array, 0);
  // For an empty array `only` is null, and storing that removes the entry.
  KelDictPut(dict, key, only);
}

void PDSDictInsertValue(KelObj dict, BXAtom key, KelObj value, int32_t insertAfter) {
  // Checked first, so that a refused value does not leave the entry wrapped in an array.
  requireStorable(dict, value);
  if (!KelDictKnown(dict, key)) return KelDictPut(dict, key, value);
  const KelObj array = PDSDictMakeArray(dict, key);
  // With three elements, `insertAfter` 9 is cut to 2 and the value goes to index 3, the end; -1
  // puts it at the front.
  KelArrayInsert(array, std::min(insertAfter, KelArrayLength(array) - 1) + 1, value);
}

void PDSDictPutNthValue(KelObj dict, BXAtom key, int32_t index, KelObj value) {
  const KelObj entry = KelDictGet(dict, key);
  if (isArray(entry)) return KelArrayPut(entry, index, value);
  // A bare value has only index 0, so `index` is not looked at.
  KelDictPut(dict, key, value);
}

void PDSDictRemoveNthValue(KelObj dict, BXAtom key, int32_t index) {
  const KelObj entry = KelDictGet(dict, key);
  if (!isArray(entry)) return KelDictRemove(dict, key);
  KelArrayRemoveNth(entry, index);
  PDSDictCollapseArray(dict, key);
}

}  // namespace tovk
