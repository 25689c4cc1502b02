/*
 * Gives other editing code uniform access to values whose shape varies, such as an item or an
 * array of items, or a tree that may be missing. The copying function rebuilds just the outermost
 * container and passes each member through storable on the way.
 */
#include "editing/containers.h"

#include "support/checked.h"
#include "tovk/pd/trees.h"

namespace tovk {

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
  // Whatever is neither a string nor an array becomes a dictionary.
  const KelObj copy = isArray(value) ? KelNewArray(doc, true, lengthOf(value)) : KelNewDict(doc, true, 0);
  for (KelObj element : elementsOf(value)) append(copy, storable(element));
  for (const DictEntry& entry : dictEntries(value)) KelDictPutKey(copy, entry.key, storable(entry.value));
  return copy;
}

}  // namespace tovk
