#include "editing/merge/bookmarks.h"

#include "tovk/pd/bookmarks.h"

namespace tovk {
namespace {

KelObj PDMergeCopyBookmark(PDMergeCtx& context, KelObj item) {
  const KelObj copy = KelNewDict(context.target->kel, true, 0);
  for (BXAtom key : {atoms::Title, atoms::A, atoms::AA, atoms::F, atoms::C})
    context.copyEntry(item, copy, key);
  const KelObj destination = KelDictGet(item, atoms::Dest);
  if (isArray(destination) || isName(destination) || isString(destination))
    KelDictPut(copy, atoms::Dest, context.copy(destination));
  if (KelDictKnown(item, atoms::SE)) context.bookmarkElements.push_back({KelDictGet(item, atoms::SE), copy});
  return copy;
}

struct OutlineItem {
  KelObj source, copy;
  size_t parent; /* the parent's index in the list that copyItems returns */
};

/* Copies the outline's items, without linking them. The root comes first, and each item after its parent.
 * An item reached twice is copied once. */
Vector<OutlineItem> copyItems(PDMergeCtx& context, KelObj root) {
  Vector<OutlineItem> items{{root, PDMergeCopyBookmark(context, root), 0}};
  Visited visited;
  visited.first(root);
  for (size_t i = 0; i < items.size(); ++i) {
    for (KelObj kid = dictOf(items[i].source, atoms::First); isDict(kid) && visited.first(kid);
         kid = dictOf(kid, atoms::Next))
      items.push_back({kid, PDMergeCopyBookmark(context, kid), i});
  }
  return items;
}

/* Sets the links and Count of the copies. Works backwards, so that the counts of an item's children are
 * known, and prepends each child to its siblings. Closed items stay closed. */
void linkItems(const Vector<OutlineItem>& items) {
  Vector<int32_t> rowsBelow(items.size());
  for (size_t i = items.size() - 1; i > 0; --i) {
    const OutlineItem& item = items[i];
    const KelObj parent = items[item.parent].copy;
    const KelObj next = KelDictGet(parent, atoms::First);
    const bool open = asInteger(KelDictGet(item.source, atoms::Count)).value_or(0) > 0;
    if (rowsBelow[i]) putInteger(item.copy, atoms::Count, open ? rowsBelow[i] : -rowsBelow[i]);
    rowsBelow[item.parent] += 1 + (open ? rowsBelow[i] : 0);
    KelDictPut(item.copy, atoms::Parent, parent);
    KelDictPut(item.copy, atoms::Next, next);
    KelDictPut(isNull(next) ? parent : next, isNull(next) ? atoms::Last : atoms::Prev, item.copy);
    KelDictPut(parent, atoms::First, item.copy);
  }
  putInteger(items[0].copy, atoms::Count, rowsBelow[0]);
}

/* Returns the document's file name as a PDF text string terminated by two zero bytes. */
String fileTitle(PDDoc doc) {
  const TextHolder name(BXTextNew());
  PDDocGetFileNameText(doc, name.get());
  int32_t length = 0;
  const Owned<char> bytes(BXTextGetPDTextCopy(name.get(), &length));
  return String(bytes.get(), static_cast<size_t>(length)) + '\0';
}

}  // namespace

void PDMergeBookmarks(PDMergeCtx& context) {
  const KelObj root = PDDocOutlineRoot(context.source);
  if (!isDict(dictOf(root, atoms::First))) return;
  const Vector<OutlineItem> items = copyItems(context, root);
  if (items.size() == 1) return; /* damaged outline: the root's First is the root itself */
  linkItems(items);
  const KelObj copy = items[0].copy;
  if (context.targetWasEmpty)
    KelDictPut(context.target->catalog, atoms::Outlines, copy);
  else
    PDBookmarkAddSubtree(PDDocGetBookmarkRoot(context.target), copy, fileTitle(context.source).c_str());
  context.createdBookmark = copy;
}

void removeMergedBookmarks(PDMergeCtx& context) {
  if (isNull(context.createdBookmark)) return;
  if (context.targetWasEmpty)
    KelDictRemove(context.target->catalog, atoms::Outlines);
  else
    PDBookmarkDestroy(context.createdBookmark);
  context.createdBookmark = kelNullObj;
}

}  // namespace tovk
