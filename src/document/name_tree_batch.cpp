#include "document/name_tree_batch.h"

#include <algorithm>

#include "document/trees.h"
#include "objects/lifetime.h"
#include "objects/strings.h"
#include "objects/type_tests.h"
#include "support/atoms.h"
#include "support/checked.h"
#include "support/notifications.h"

namespace tovk {
namespace {

using Pairs = Map<String, DictEntry>;

constexpr size_t perNode = 48; /* pairs of a leaf, or kids of another node; leaves room for more */

/* Counts the names of a tree, but stops beyond `most`. */
bool hasAtMost(PDNameTree tree, size_t most) {
  const auto count = [](KelObj, KelObj, void* left) -> BXBool { return (*static_cast<size_t*>(left))-- > 0; };
  return !isDict(tree) || PDTreeEnum(tree, count, &most);
}

BXBool listPair(KelObj key, KelObj value, void* pairs) {
  if (isString(key)) static_cast<Pairs*>(pairs)->emplace(KelStringValueAsView(key), DictEntry{key, value});
  return true;
}

/* Appends a key or a value. What the old tree holds is copied, so that it stays whole until the new one is.
 */
void appendOwn(KelObj array, KelObj element) {
  if (!isNull(KelObjGetContainer(element))) element = KelObjCopy(element, KelObjGetDoc(array), false);
  KelArrayInsert(array, KelArrayLength(array), element);
}

/* Puts the next `count` pairs below `node`. */
void putPairs(KelObj node, Pairs::const_iterator& next, size_t count) {
  const KelDoc doc = KelObjGetDoc(node);
  if (count <= perNode) {
    const KelObj names = KelNewArray(doc, false, static_cast<int32_t>(2 * count));
    for (; count > 0; --count, ++next)
      for (KelObj element : {next->second.key, next->second.value}) appendOwn(names, element);
    return KelDictPut(node, atoms::Names, names);
  }
  size_t perKid = perNode;
  while (perKid * perNode < count) perKid *= perNode;
  const KelObj kids = KelNewArray(doc, false, perNode);
  while (count > 0) {
    const KelObj kid = KelNewDict(doc, true, 0), limits = KelNewArray(doc, false, 2);
    const size_t below = std::min(count, perKid);
    const auto first = next;
    putPairs(kid, next, below);
    for (const auto& end : {first, std::prev(next)}) appendOwn(limits, end->second.key);
    KelDictPut(kid, atoms::Limits, limits);
    appendOwn(kids, kid);
    count -= below;
  }
  KelDictPut(node, atoms::Kids, kids);
}

}  // namespace

NameTreeBatch::NameTreeBatch(PDNameTree tree, size_t count) : tree_(tree) {
  constexpr size_t worthwhile = 4; /* a tree with more old names for each new one is not written anew */
  listed_ = hasAtMost(tree, worthwhile * count);
  if (listed_ && isDict(tree)) PDTreeEnum(tree, listPair, &pairs_);
}

bool NameTreeBatch::has(const String& name) const {
  if (listed_) return pairs_.contains(name);
  return PDNameTreeGet(tree_, name.data(), checkedCast<int32_t>(name.size()), nullptr);
}

void NameTreeBatch::put(PDNameTree tree, const Vector<DictEntry>& added) {
  if (!listed_) {
    for (const DictEntry& entry : added) PDNameTreePut(tree, entry.key, entry.value);
    return;
  }
  for (const DictEntry& entry : added)
    pairs_.insert_or_assign(String(KelStringValueAsView(entry.key)), entry);
  Pairs::const_iterator next = pairs_.begin();
  putPairs(tree, next, pairs_.size());
  KelDictRemove(tree, pairs_.size() <= perNode ? atoms::Kids : atoms::Names);
  for (const DictEntry& entry : added) BXNotifyNameTreeNameAdded(tree, entry.key, entry.value);
}

}  // namespace tovk
