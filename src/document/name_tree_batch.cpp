/*
 * Adds names to a name tree in one of two ways, chosen once in the constructor. A tree that is
 * small beside the batch is copied into a map, which answers the lookups and is merged with the
 * new entries to fill the tree again; otherwise each call goes to the tree itself.
 */
#include "document/name_tree_batch.h"

#include "document/trees.h"
#include "objects/strings.h"
#include "objects/type_tests.h"
#include "support/atoms.h"
#include "support/checked.h"
#include "support/notifications.h"

namespace tovk {
namespace {

using Pairs = Map<String, DictEntry>;

/* Counts the names of a tree, but stops beyond `most`. */
bool hasAtMost(PDNameTree tree, size_t most) {
  // With `most` at 8, the eighth name still returns true and the ninth false, which ends the
  // enumeration there.
  const auto count = [](KelObj, KelObj, void* left) -> BXBool { return (*static_cast<size_t*>(left))-- > 0; };
  return !isDict(tree) || PDTreeEnum(tree, count, &most);
}

BXBool listPair(KelObj key, KelObj value, void* pairs) {
  // Keys that are not strings are left out, and of equal names the first is kept.
  if (isString(key)) static_cast<Pairs*>(pairs)->emplace(KelStringValueAsView(key), DictEntry{key, value});
  return true;
}

}  // namespace

NameTreeBatch::NameTreeBatch(PDNameTree tree, size_t count) : tree_(tree) {
  constexpr size_t worthwhile = 4; /* a tree with more old names for each new one is not written anew */
  // For 10 new names, a tree of up to 40 is listed.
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
  Vector<DictEntry> sorted;
  for (const auto& [name, entry] : pairs_) sorted.push_back(entry);
  PDTreeFill(tree, atoms::Names, sorted);
  // Sent after the fill, so that a listener finds the whole batch in the tree.
  for (const DictEntry& entry : added) BXNotifyNameTreeNameAdded(tree, entry.key, entry.value);
}

}  // namespace tovk
