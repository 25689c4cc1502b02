#include "objects/entries.h"

#include "objects/dictionary.h"
#include "objects/document.h"
#include "objects/lifetime.h"
#include "support/checked.h"

namespace tovk {

KelObj newString(KelDoc doc, std::string_view bytes) {
  return KelNewString(doc, false, bytes.data(), checkedCast<int32_t>(bytes.size()));
}

void putName(KelObj dict, BXAtom key, BXAtom name) {
  KelDictPut(dict, key, KelNewName(KelObjGetDoc(dict), false, name));
}

void putString(KelObj dict, BXAtom key, std::string_view bytes) {
  KelDictPut(dict, key, newString(KelObjGetDoc(dict), bytes));
}

void putInteger(KelObj dict, BXAtom key, int32_t value) {
  KelDictPut(dict, key, KelNewInteger(nullptr, false, value));
}

void putBoolean(KelObj dict, BXAtom key, bool value) {
  KelDictPut(dict, key, KelNewBoolean(nullptr, false, value));
}

/* KelArrayInsert takes any index beyond the last for the end. */
void append(KelObj array, KelObj value) { KelArrayInsert(array, INT32_MAX, value); }

KelObj ensureDict(KelObj dict, BXAtom key) {
  KelObj entry = KelDictGet(dict, key);
  if (isDict(entry)) return entry;
  entry = KelNewDict(KelObjGetDoc(dict), false, 0);
  KelDictPut(dict, key, entry);
  return entry;
}

KelObj ensureArray(KelObj dict, BXAtom key, bool indirect) {
  KelObj entry = KelDictGet(dict, key);
  if (isArray(entry)) return entry;
  entry = KelNewArray(KelObjGetDoc(dict), indirect, 0);
  KelDictPut(dict, key, entry);
  return entry;
}

KelObj storable(KelObj value) {
  return KelObjIsNullValue(KelObjGetContainer(value)) ? value : KelObjCopy(value, KelObjGetDoc(value), false);
}

KelObj directCopyOf(KelObj container) {
  const KelDoc doc = KelObjGetDoc(container);
  if (isArray(container)) {
    const KelObj copy = KelNewArray(doc, false, KelArrayLength(container));
    for (KelObj element : elementsOf(container)) append(copy, storable(element));
    return copy;
  }
  const KelObj copy = KelNewDict(doc, false, 0);
  for (const KelDictItem& item : KelDictItems(container))
    KelDictPutKey(copy, KelNameFromKey(doc, item.key), storable(item.value));
  return copy;
}

PDEKelDocDirtyGuard::PDEKelDocDirtyGuard(KelDoc doc) : doc_(doc), wasDirty_(doc && KelDocIsDirty(doc)) {}

PDEKelDocDirtyGuard::~PDEKelDocDirtyGuard() {
  if (doc_ && !wasDirty_) KelDocSetDirtyFlag(doc_, false);
}

}  // namespace tovk
