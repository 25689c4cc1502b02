/*
 * Rebuilds page trees from the pages and nodes that can still be read. One scan of the indirect
 * objects collects those whose Parent cannot list them, and a second step hangs them below a node
 * by rewriting its Kids, Type and Count and their Parent. The repair of a whole document puts them
 * all below one root, while the repair of single nodes walks a tree that already has a root and
 * groups them by the number of the parent they lost.
 */
#include "objects/xref/lost_pages.h"

#include <algorithm>

#include "objects/array.h"
#include "objects/dictionary.h"
#include "objects/document.h"
#include "objects/entries.h"
#include "objects/loading.h"
#include "objects/syntax/peek.h"

namespace tovk {
namespace {

bool isNodeOrPage(ObjValue value) {
  if (value.Type() != kelDict || value.Get("Type").Type() != kelName) return false;
  const std::string_view type = value.Get("Type").AsName();
  return type == "Page" || type == "Pages";
}

/* Whether an object may be a damaged catalog, to which the trailer leads. */
bool mayBeCatalog(KelObj object) {
  // A dictionary without a Type passes. A page or node is refused, since restorePageTree would
  // otherwise overwrite its Type with Catalog.
  if (!isDict(object)) return false;
  const KelObj type = KelDictGet(object, atoms::Type);
  return !isName(type, atoms::Page) && !isName(type, atoms::Pages);
}

struct Orphan {
  KelObj object;
  uint32_t parent; /* the object number of its lost parent, or 0 */
  std::pair<uint64_t, uint32_t> place;
};

/* Where the object is in the file: the offset of its own label or that of its object stream, and its index
 * there. */
std::pair<uint64_t, uint32_t> placeOf(KelDoc doc, const KelIndirectEntry* entry) {
  // Pairs compare by offset first, then by index. The third object of a stream at 5000 gives
  // {5000, 2}, between labels at 4000 and 6000.
  if (!entry->objStmNumber) return {entry->place, 0};
  return {KelDocLookupIndirect(doc, entry->objStmNumber)->place, entry->objStmIndex};
}

/* Finds the nodes and pages without a parent that could list them, in the order of the file. */
Vector<Orphan> findOrphans(KelDoc doc) {
  Vector<Orphan> orphans;
  ObjTree tree;
  KelDocForEachIndirect(doc, 1, [&](KelIndirectEntry* entry) {
    if (entry->state == kelFree) return true;
    const auto place = placeOf(doc, entry);
    // Peeking spares a full load of the many objects that are neither pages nor nodes. Where it
    // fails, the object is read below.
    const bool isPeeked = !entry->isLoaded() && KelObjEntryPeek(entry, tree);
    if (isPeeked && !isNodeOrPage(tree.value())) return true;
    KelTryToRead(doc, kelCountedElsewhere, [&] {
      const KelObj object = KelObjFromEntry(entry);
      if (!isDict(object)) return;
      const KelObj type = KelDictGet(object, atoms::Type), parent = KelDictGet(object, atoms::Parent);
      const bool isNode = isName(type, atoms::Pages) && isPageTree(object);
      // A node that has itself lost its Kids is no orphan. Its children are, because isPageTree
      // refuses it as their parent.
      if ((!isNode && !isName(type, atoms::Page)) || isPageTree(parent)) return;
      orphans.push_back({object, parent.indirect ? numberOf(parent) : 0, place});
    });
    return true;
  });
  std::ranges::stable_sort(orphans, {}, &Orphan::place);
  return orphans;
}

/* Makes `root` the parent of the orphans. */
void adopt(KelObj root, const Vector<Orphan>& orphans) {
  KelDoc doc = KelObjGetDoc(root);
  const KelObj kids = KelNewArray(doc, false, 0);
  int32_t count = 0;
  for (const Orphan& orphan : orphans) {
    append(kids, orphan.object);
    KelDictPut(orphan.object, atoms::Parent, root);
    const KelObj pages = KelDictGet(orphan.object, atoms::Count);
    // A page without a Count adds 1, and a node adds its own: two pages and a node of 5 give 7.
    // The clamp takes a negative Count as 0 and keeps the sum from overflowing.
    count += isInteger(pages) ? std::clamp(KelIntegerValue(pages), 0, INT32_MAX - count) : 1;
  }
  putName(root, atoms::Type, atoms::Pages);
  KelDictPut(root, atoms::Kids, kids);
  putInteger(root, atoms::Count, count);
}

}  // namespace

bool isPageTree(KelObj node) {
  if (!isDict(node)) return false;
  const KelObj count = KelDictGet(node, atoms::Count);
  // Count 3 without a Kids array means lost kids, but Count 0 without one is just an empty node.
  const bool hasLostKids = !isName(KelDictGet(node, atoms::Type), atoms::Page) && isInteger(count) &&
                           KelIntegerValue(count) > 0 && !isArray(KelDictGet(node, atoms::Kids));
  return !hasLostKids;
}

bool restorePageTree(KelDoc doc) {
  const bool hasCatalog = mayBeCatalog(doc->root);
  KelObj root = hasCatalog ? KelDictGet(doc->root, atoms::Pages) : kelNullObj;
  if (isPageTree(root)) return true;
  const Vector<Orphan> orphans = findOrphans(doc);
  if (orphans.empty()) return false;
  // A single orphan with Kids already is the top of a tree, so it needs no new node above it. A
  // damaged root that is still a dictionary is kept instead and adopts the orphans.
  if (!isDict(root) && orphans.size() == 1 && KelDictKnownKeyString(orphans[0].object, "Kids")) {
    root = orphans[0].object;
  } else {
    if (!isDict(root)) root = KelNewDict(doc, true, 0);
    adopt(root, orphans);
  }
  if (!hasCatalog) doc->root = KelNewDict(doc, true, 0);
  putName(doc->root, atoms::Type, atoms::Catalog);
  KelDictPut(doc->root, atoms::Pages, root);
  return true;
}

void restoreLostNodes(KelDoc doc, KelObj root) {
  struct Lost {
    KelObj parent;
    int32_t index; /* in the Kids of the parent */
  };
  Map<uint32_t, Lost> lost; /* by object number */
  Vector<KelObj> nodes = {root};
  Set<uint32_t> seen;
  while (!nodes.empty()) {
    const KelObj node = nodes.back(), kids = KelDictGet(node, atoms::Kids);
    nodes.pop_back();
    // Numbers of Kids arrays and of kids share one set. As each enters once, the walk ends even if
    // a node lists its own ancestor.
    if (kids.indirect && !seen.insert(numberOf(kids)).second) continue; /* many nodes may share them */
    for (int32_t index = 0; isArray(kids) && index < KelArrayLength(kids); ++index) {
      const KelObj kid = KelArrayGet(kids, index);
      if (!kid.indirect || !seen.insert(numberOf(kid)).second) continue;
      if (!isPageTree(kid))
        lost[numberOf(kid)] = {node, index};
      else if (isArray(KelDictGet(kid, atoms::Kids)))
        nodes.push_back(kid);
    }
  }
  // An intact tree ends here, without the scan of all objects.
  if (lost.empty()) return;
  Map<uint32_t, Vector<Orphan>> families;
  for (const Orphan& orphan : findOrphans(doc))
    if (lost.contains(orphan.parent)) families[orphan.parent].push_back(orphan);
  for (const auto& [number, orphans] : families) {
    const auto& [parent, index] = lost[number];
    // A damaged dictionary is refilled in place and keeps its other keys. A new one has to be put
    // into the parent's Kids below. Lost nodes that no orphan names stay as they are.
    const KelObj kids = KelDictGet(parent, atoms::Kids), old = KelArrayGet(kids, index),
                 node = isDict(old) ? old : KelNewDict(doc, true, 0);
    adopt(node, orphans);
    KelDictPut(node, atoms::Parent, parent);
    KelArrayPut(kids, index, node);
  }
}

}  // namespace tovk
