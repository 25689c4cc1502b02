#include "editing/containers.h"

#include "document/trees.h"
#include "support/checked.h"

namespace tovk {
namespace {

BXBool collectEntry(KelObj key, KelObj value, void* entries) {
  static_cast<Vector<DictEntry>*>(entries)->push_back({key, value});
  return true;
}

}  // namespace

Vector<DictEntry> treeEntries(KelObj nameOrNumberTree) {
  Vector<DictEntry> entries;
  if (isDict(nameOrNumberTree)) PDTreeEnum(nameOrNumberTree, collectEntry, &entries);
  return entries;
}

Vector<KelObj> itemsOf(KelObj value) {
  Vector<KelObj> items;
  if (!isArray(value) && !isNull(value)) items.push_back(value);
  for (KelObj item : elementsOf(value))
    if (!isNull(item)) items.push_back(item);
  return items;
}

bool nameTreeHas(KelObj tree, std::string_view key) {
  KelObj value = kelNullObj;
  return isDict(tree) && PDNameTreeGet(tree, key.data(), checkedCast<int32_t>(key.size()), &value);
}

KelObj indirectCopy(KelObj value) {
  const KelDoc doc = KelObjGetDoc(value);
  if (isString(value)) {
    const String bytes(stringBytes(value));
    return KelNewString(doc, true, bytes.data(), checkedCast<int32_t>(bytes.size()));
  }
  const KelObj copy = isArray(value) ? KelNewArray(doc, true, lengthOf(value)) : KelNewDict(doc, true, 0);
  for (KelObj element : elementsOf(value)) append(copy, storable(element));
  for (const DictEntry& entry : dictEntries(value)) KelDictPutKey(copy, entry.key, storable(entry.value));
  return copy;
}

}  // namespace tovk
