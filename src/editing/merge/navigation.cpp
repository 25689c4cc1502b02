/*
 * Rebuilds bookmarks and article threads as new dictionaries in the target and sets the links
 * between them afresh, since the old links lead to source objects. The outline is copied breadth
 * first into a list, then linked in a backward pass. Threads depend on the page copies that the
 * context already knows, so pages must be copied before PDMergeThreads runs. Structure elements of
 * bookmarks are only noted in the context, and the structure merge fills them in later.
 */
#include "editing/merge/navigation.h"

#include "interactive/threads/beads.h"
#include "support/notifications.h"
#include "tovk/pd/bookmarks.h"

namespace tovk {
namespace {

KelObj PDMergeCopyBookmark(PDMergeCtx& context, KelObj item) {
  const KelObj copy = KelNewDict(context.target->kel, true, 0);
  // Parent, Prev, Next, First, Last and Count are left out, because copyOutline sets them for the
  // new tree.
  for (BXAtom key : {atoms::Title, atoms::Dest, atoms::A, atoms::AA, atoms::F, atoms::C})
    context.copyEntry(item, copy, key);
  if (KelDictKnown(item, atoms::SE)) context.bookmarkElements.push_back({KelDictGet(item, atoms::SE), copy});
  return copy;
}

/* An item that the outline reaches twice is copied once. */
KelObj copyOutline(PDMergeCtx& context, KelObj root) {
  struct Item {
    KelObj source, copy;
    size_t parent;
  };
  Vector<Item> items{{root, PDMergeCopyBookmark(context, root), 0}};
  Visited visited;
  visited.first(root);
  for (size_t i = 0; i < items.size(); ++i) {
    // The list grows while the outer loop walks it, so a parent stands before its children. A
    // repeated item ends its chain of siblings, which also stops a Next chain that loops.
    for (KelObj kid = dictOf(items[i].source, atoms::First); isDict(kid) && visited.first(kid);
         kid = dictOf(kid, atoms::Next))
      items.push_back({kid, PDMergeCopyBookmark(context, kid), i});
  }
  /* Backwards, so that the counts of an item's children are known, and each child goes in front. */
  Vector<int32_t> rowsBelow(items.size());
  for (size_t i = items.size() - 1; i > 0; --i) {
    const Item& item = items[i];
    const KelObj parent = items[item.parent].copy;
    const KelObj next = KelDictGet(parent, atoms::First);
    const bool open = asInteger(KelDictGet(item.source, atoms::Count)).value_or(0) > 0;
    // Only the sign of the source's Count is used. With three rows below it, an open item gets 3
    // and adds 4 to its parent, a closed one gets -3 and adds 1.
    if (rowsBelow[i]) putInteger(item.copy, atoms::Count, open ? rowsBelow[i] : -rowsBelow[i]);
    rowsBelow[item.parent] += 1 + (open ? rowsBelow[i] : 0);
    KelDictPut(item.copy, atoms::Parent, parent);
    KelDictPut(item.copy, atoms::Next, next);
    // The first child handled is the last of its siblings, so it becomes Last; later ones become
    // Prev of the child in front of which they go.
    KelDictPut(isNull(next) ? parent : next, isNull(next) ? atoms::Last : atoms::Prev, item.copy);
    KelDictPut(parent, atoms::First, item.copy);
  }
  putInteger(items[0].copy, atoms::Count, rowsBelow[0]);
  return items[0].copy;
}

/* As a PDF text string that ends in two zero bytes. */
String fileTitle(PDDoc doc) {
  const TextHolder name(BXTextNew());
  PDDocGetFileNameText(doc, name.get());
  int32_t length = 0;
  const Owned<char> bytes(BXTextGetPDTextCopy(name.get(), &length));
  // The terminator of c_str() supplies the second zero byte.
  return String(bytes.get(), static_cast<size_t>(length)) + '\0';
}

/* The copy of a page has nulls in B where its beads were. */
void listBeadOnPage(KelObj bead) {
  const KelObj beads = ensureArray(KelDictGet(bead, atoms::P), atoms::B, false);
  int32_t slot = 0;
  while (!isNull(KelArrayGet(beads, slot))) ++slot;
  KelArrayPut(beads, slot, bead);
}

Vector<KelObj> copyBeads(PDMergeCtx& context, KelObj thread) {
  Vector<KelObj> copies;
  for (KelObj bead : beadsOf(thread)) {
    const KelObj page = context.copyOf(entryOf(bead, atoms::P));
    if (isNull(page)) continue;
    copies.push_back(KelNewDict(context.target->kel, true, 0));
    KelDictPut(copies.back(), atoms::P, page);
    context.copyEntry(bead, copies.back(), atoms::R);
  }
  return copies;
}

void PDMergeCopyThread(PDMergeCtx& context, KelObj thread) {
  const Vector<KelObj> beads = copyBeads(context, thread);
  if (beads.empty()) return;
  const KelObj copy = KelNewDict(context.target->kel, true, 0);
  context.copyEntry(thread, copy, atoms::I);
  KelDictPut(copy, atoms::F, beads.front());
  // Starting from the last bead closes the ring; a single bead becomes its own N and V.
  KelObj previous = beads.back();
  for (KelObj bead : beads) {
    KelDictPut(bead, atoms::T, copy);
    KelDictPut(bead, atoms::V, previous);
    KelDictPut(previous, atoms::N, bead);
    listBeadOnPage(bead);
    previous = bead;
  }
  // Must be tested before the next statement creates the array.
  if (!isArray(threadsOf(context.target))) context.createdThreads = true;
  append(ensureArray(context.target->catalog, atoms::Threads, true), copy);
  BXNotifyDocDidAddThread(context.target, copy);
}

}  // namespace

void PDMergeBookmarks(PDMergeCtx& context) {
  const KelObj root = PDDocOutlineRoot(context.source);
  if (!isDict(dictOf(root, atoms::First))) return;
  const KelObj copy = copyOutline(context, root);
  if (context.targetWasEmpty)
    KelDictPut(context.target->catalog, atoms::Outlines, copy);
  else
    PDBookmarkAddSubtree(PDDocGetBookmarkRoot(context.target), copy, fileTitle(context.source).c_str());
  context.createdBookmark = copy;
}

void PDMergeThreads(PDMergeCtx& context) {
  for (KelObj thread : elementsOf(threadsOf(context.source))) PDMergeCopyThread(context, thread);
}

}  // namespace tovk
