#include "objects/xref/lost_pages.h"

#include <algorithm>

#include "objects/array.h"
#include "objects/dictionary.h"
#include "objects/document.h"
#include "objects/entries.h"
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
  if (!isDict(object)) return false;
  const KelObj type = KelDictGet(object, atoms::Type);
  return !isName(type, atoms::Page) && !isName(type, atoms::Pages);
}

struct Orphan {
  KelObj object;
  uint64_t place; /* the file offset of the object, or of its object stream */
  uint32_t index; /* in the object stream */
};

/* Finds the nodes and pages without a parent that could list them. */
Vector<Orphan> findOrphans(KelDoc doc, const KelFileScan& found) {
  Vector<Orphan> orphans;
  ObjTree tree;
  KelDocForEachIndirect(doc, 1, [&](KelIndirectEntry* entry) {
    if (entry->state == kelFree) return true;
    const bool isPeeked = !entry->isLoaded() && KelObjEntryPeek(entry, tree);
    if (isPeeked && !isNodeOrPage(tree.value())) return true;
    KelTryToRead(doc, kelCountedElsewhere, [&] {
      const KelObj object = KelObjFromEntry(entry);
      if (!isDict(object)) return;
      const KelObj type = KelDictGet(object, atoms::Type);
      const bool isNode = isName(type, atoms::Pages) && isPageTree(object);
      if ((!isNode && !isName(type, atoms::Page)) || isPageTree(KelDictGet(object, atoms::Parent))) return;
      const auto label = found.objects.find(entry->objStmNumber ? entry->objStmNumber : entry->number());
      orphans.push_back(
          {object, label == found.objects.end() ? 0 : label->second.offset, entry->objStmIndex});
    });
    return true;
  });
  std::ranges::stable_sort(orphans, {},
                           [](const Orphan& orphan) { return std::pair(orphan.place, orphan.index); });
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
    count += isInteger(pages) ? std::clamp(KelIntegerValue(pages), 0, INT32_MAX - count) : 1;
  }
  putName(root, atoms::Type, atoms::Pages);
  KelDictPut(root, atoms::Kids, kids);
  putInteger(root, atoms::Count, count);
}

}  // namespace

bool isPageTree(KelObj pages) {
  return isDict(pages) &&
         (isArray(KelDictGet(pages, atoms::Kids)) || !isName(KelDictGet(pages, atoms::Type), atoms::Pages));
}

bool restorePageTree(KelDoc doc, const KelFileScan& found) {
  const bool hasCatalog = mayBeCatalog(doc->root);
  KelObj root = hasCatalog ? KelDictGet(doc->root, atoms::Pages) : kelNullObj;
  if (isPageTree(root)) return true;
  const Vector<Orphan> orphans = findOrphans(doc, found);
  if (orphans.empty()) return false;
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

}  // namespace tovk
