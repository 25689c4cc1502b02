/* The document outline: walking, linking and unlinking bookmarks. */
#include "document/document.h"
#include "document/read_ahead.h"
#include "interactive/bookmarks/bookmark.h"
#include "interactive/object_lists.h"
#include "objects/walks/guarded_walks.h"
#include "support/notifications.h"

namespace tovk {
namespace {

/* The keys that lead along a list of siblings, in one direction or the other. */
struct Direction {
  BXAtom onward, back;
  BXAtom end; /* the parent's key for the item at which the list ends */
};
constexpr Direction forward = {atoms::Next, atoms::Prev, atoms::Last};
constexpr Direction backward = {atoms::Prev, atoms::Next, atoms::First};

PDBookmark follow(PDBookmark item, BXAtom key) {
  return edge([&] { return isNull(item) ? kelNullObj : KelDictGet(item, key); });
}

/* What an item adds to its parent's Count: itself and its visible descendants. */
int64_t visibleCount(PDBookmark item) { return int64_t{1} + PDBookmarkGetCount(item); }

/* Returns a client's title up to its terminator: one zero byte, or two if the title starts with a UTF-16
 * byte-order mark. */
std::string_view terminatedTitle(const char* title) {
  require(title);
  const std::string_view bytes = title;
  if (!bytes.starts_with("\xFE\xFF") && !bytes.starts_with("\xFF\xFE")) return bytes;
  size_t length = 2;
  while (title[length] || title[length + 1]) length += 2;
  return {title, length};
}

bool isOutlineRoot(PDBookmark item) {
  return isDict(item) && KelObjEqual(item, PDDocOutlineRoot(PDDocFromKelDoc(KelObjGetDoc(item))));
}

/* Corrects a Parent that is missing or has no children, which viewers do not notice: they follow only First
 * and Next. Relinking without the right parent would cut all siblings off. */
void repairParent(PDBookmark item) {
  const bool isInTree =
      KelDictKnown(item, atoms::Parent) || KelDictKnown(item, atoms::Next) || KelDictKnown(item, atoms::Prev);
  if (!isInTree) return;
  if (!isNull(dictOf(dictOf(item, atoms::Parent), atoms::First))) return;
  walkTree(PDDocOutlineRoot(PDDocFromKelDoc(KelObjGetDoc(item))), [&](KelObj parent, Vector<KelObj>& kids) {
    bool found = false;
    forEachAlong(dictOf(parent, atoms::First), atoms::Next, [&](KelObj child) {
      kids.push_back(child);
      found |= KelObjEqual(child, item) != 0;
    });
    if (found) /* one walk serves all siblings */
      for (const PDBookmark child : kids) KelDictPut(child, atoms::Parent, parent);
    return !found;
  });
}

/* Raises unless `item` can be linked below or beside `place`. Only indirect objects can link to each other,
 * and the document's own root stays where it is. */
void requireLinkable(PDBookmark item, PDBookmark place) {
  require(isDict(item) && isDict(place) && item.indirect && place.indirect, err::badBookmark);
  require(KelObjGetDoc(item) == KelObjGetDoc(place), err::badBookmark);
  const KelObj ancestor = findAlong(place, atoms::Parent, [&](KelObj other) {
    repairParent(other);
    return KelObjEqual(other, item);
  });
  require(isNull(ancestor) && !isOutlineRoot(item), err::badOutline);
}

/* Returns the last child by following Next, since Last can be missing, or name an earlier child. Some common
 * programs let the root's Last name an item further down in the tree. */
PDBookmark lastChild(PDBookmark parent) {
  PDBookmark last = dictOf(parent, atoms::Last);
  if (!KelObjEqual(entryOf(last, atoms::Parent), parent)) last = dictOf(parent, atoms::First);
  forEachAlong(last, atoms::Next, [&](KelObj child) { last = child; });
  return last;
}

/* Returns the sibling whose Next is `item`, or the null object. Prev is verified before use: viewers
 * follow only First and Next, so files with a wrong or missing Prev go unnoticed. Relinking with a wrong
 * Prev would cut other siblings off. */
PDBookmark previousSibling(PDBookmark item) {
  auto precedesItem = [&](KelObj other) { return KelObjEqual(entryOf(other, atoms::Next), item) != 0; };
  const PDBookmark first = dictOf(dictOf(item, atoms::Parent), atoms::First);
  if (KelObjEqual(first, item)) return kelNullObj;
  const PDBookmark stated = dictOf(item, atoms::Prev);
  return precedesItem(stated) ? stated : findAlong(first, atoms::Next, precedesItem);
}

void repairPrev(PDBookmark item) { KelDictPut(item, atoms::Prev, previousSibling(item)); }

/* Checks that `item` can be linked at `place`, and unlinks `item` from any tree that it is still in.
 * Otherwise its old and new lists of siblings would be joined. */
void prepareLinking(PDBookmark item, PDBookmark place) {
  requireLinkable(item, place);
  repairParent(item);
  const bool isFirstChild = KelObjEqual(entryOf(dictOf(item, atoms::Parent), atoms::First), item);
  if (isFirstChild || !isNull(previousSibling(item))) PDBookmarkUnlink(item);
}

void finishLinking(PDBookmark item, PDBookmark parent) {
  KelDictPut(item, atoms::Parent, parent);
  /* A parent without Count becomes open, which also shows the children that it had before. */
  const bool hasSiblings = KelDictKnown(item, atoms::Prev) || KelDictKnown(item, atoms::Next);
  const bool opens = hasSiblings && isDict(parent) && storedCount(parent) == 0;
  PDBookmarkAdjustOpenCount(parent, opens ? countVisibleBelow(parent) : visibleCount(item));
  BXNotifyBookmarkDidAdd(item);
}

void linkBeside(PDBookmark sibling, PDBookmark item, const Direction& direction) {
  require(!isOutlineRoot(sibling), err::badOutline); /* no viewer finds an item beside the root */
  prepareLinking(item, sibling);
  repairPrev(sibling);
  const PDBookmark parent = dictOf(sibling, atoms::Parent);
  const PDBookmark neighbor = dictOf(sibling, direction.onward);
  KelDictPut(sibling, direction.onward, item);
  KelDictPut(item, direction.back, sibling);
  KelDictPut(item, direction.onward, neighbor);
  if (!isNull(neighbor))
    KelDictPut(neighbor, direction.back, item);
  else if (!isNull(parent))
    KelDictPut(parent, direction.end, item);
  finishLinking(item, parent);
}

/* Makes the sibling or parent on one side of `item` link to the sibling on its other side. */
void bypass(PDBookmark item, PDBookmark parent, const Direction& direction) {
  const PDBookmark behind = dictOf(item, direction.back);
  if (const PDBookmark ahead = dictOf(item, direction.onward); !isNull(ahead))
    KelDictPut(ahead, direction.back, behind);
  if (KelObjEqual(entryOf(parent, direction.end), item)) KelDictPut(parent, direction.end, behind);
}

void finishUnlinking(PDBookmark item) {
  for (BXAtom key : {atoms::Next, atoms::Prev, atoms::Parent}) KelDictRemove(item, key);
  BXNotifyBookmarkDidUnlink(item);
}

PDBookmark addNewItem(PDBookmark place, const char* title, void (*link)(PDBookmark place, PDBookmark item)) {
  const std::string_view bytes = terminatedTitle(title);
  require(isDict(place) && place.indirect, err::badBookmark);
  const PDBookmark item = KelNewDict(KelObjGetDoc(place), true, 3);
  putString(item, atoms::Title, bytes);
  link(place, item);
  BXNotifyBookmarkDidCreate(item);
  return item;
}

/* Makes an indirect outline root. `direct` is the null object, or a root that a damaged catalog holds as a
 * direct object. The children of `direct` move to the new root, because their Parent cannot refer to a
 * direct object. */
PDBookmark newOutlineRoot(KelDoc doc, KelObj direct) {
  const PDBookmark root = KelNewDict(doc, true, 2);
  putInteger(root, atoms::Count, storedCount(direct));
  putName(root, atoms::Type, atoms::Outlines);
  for (BXAtom key : {atoms::First, atoms::Last}) {
    const KelObj child = dictOf(direct, key);
    KelDictPut(root, key, child.indirect ? child : KelObjCopy(child, doc, false));
  }
  forEachAlong(KelDictGet(root, atoms::First), atoms::Next,
               [&](KelObj child) { KelDictPut(child, atoms::Parent, root); });
  return root;
}

/* One step of destroying a subtree. Each item has two steps: one before its children, which notifies
 * listeners (`announce`), and one after them, which destroys the item. */
struct DestroyStep {
  PDBookmark item;
  PDBookmark parent; /* the item under which `item` was found, whatever its Parent says; null for the top */
  bool announce;
};

Vector<DestroyStep> planDestruction(PDBookmark top) {
  Visited visited;
  forEachAlong(KelDictGet(top, atoms::Parent), atoms::Parent,
               [&](KelObj ancestor) { visited.first(ancestor); });
  visited.forget(top);
  Vector<DestroyStep> plan;
  Vector<DestroyStep> pending{{top, kelNullObj, true}};
  while (!pending.empty()) {
    const DestroyStep step = pending.back();
    pending.pop_back();
    if (step.announce) {
      if (!isDict(step.item) || isPageOrCatalog(step.item) || !visited.first(step.item)) continue;
      if (!isNull(step.parent)) pending.push_back({KelDictGet(step.item, atoms::Next), step.parent, true});
      pending.push_back({step.item, step.parent, false});
      pending.push_back({KelDictGet(step.item, atoms::First), step.item, true});
    }
    plan.push_back(step);
  }
  return plan;
}

/* Unlinks the item of `step`. Only unlinking the top item adjusts Count entries; that subtracts all of its
 * descendants at once. */
void unlinkForDestruction(const DestroyStep& step) {
  if (isNull(step.parent)) return PDBookmarkUnlink(step.item);
  const PDBookmark next = dictOf(step.item, atoms::Next);
  KelDictPut(step.parent, atoms::First, next);
  if (isNull(next)) KelDictRemove(step.parent, atoms::Last);
  finishUnlinking(step.item);
}

void destroySubtree(PDBookmark top) {
  BXErrorCode firstError = 0;
  auto remember = [&](BXErrorCode error) {
    if (!firstError) firstError = error;
  };
  for (const DestroyStep& step : planDestruction(top)) {
    if (step.announce) {
      BXNotifyBookmarkWillDestroy(step.item);
      continue;
    }
    remember(attempt([&] { unlinkForDestruction(step); }));
    BXNotifyBookmarkDidDestroy(step.item, firstError);
    remember(attempt([&] { KelObjDestroy(step.item); }));
  }
  raiseIf(firstError);
}

}  // namespace
}  // namespace tovk

using namespace tovk;

PDBookmark PDDocGetBookmarkRoot(PDDoc doc) {
  return edge([&] {
    PDDocRec& record = checked(doc);
    PDDocReadAheadBookmarks(doc);
    const PDBookmark stored = PDDocOutlineRoot(doc);
    if (stored.indirect) return stored;
    const PDEKelDocDirtyGuard unmodified(record.kel);
    const PDBookmark root = newOutlineRoot(record.kel, stored);
    KelDictPut(record.catalog, atoms::Outlines, root);
    return root;
  });
}

PDBookmark PDBookmarkGetParent(PDBookmark bookmark) { return follow(bookmark, atoms::Parent); }
PDBookmark PDBookmarkGetFirstChild(PDBookmark bookmark) { return follow(bookmark, atoms::First); }
PDBookmark PDBookmarkGetLastChild(PDBookmark bookmark) {
  return edge([&] { return isNull(bookmark) ? kelNullObj : lastChild(bookmark); });
}
PDBookmark PDBookmarkGetNext(PDBookmark bookmark) { return follow(bookmark, atoms::Next); }
PDBookmark PDBookmarkGetPrev(PDBookmark bookmark) { return follow(bookmark, atoms::Prev); }

BXBool PDBookmarkHasChildren(PDBookmark bookmark) {
  return PDBookmarkIsValid(PDBookmarkGetFirstChild(bookmark));
}

int32_t PDBookmarkGetIndent(PDBookmark bookmark) {
  return edge([&] {
    int32_t items = 0;
    forEachAlong(bookmark, atoms::Parent, [&](KelObj) { ++items; });
    return std::max(items - 2, 0); /* neither the item itself nor the root counts */
  });
}

PDBookmark PDBookmarkAddNewChild(PDBookmark parent, const char* title) {
  return edge([&] { return addNewItem(parent, title, PDBookmarkAddChild); });
}

PDBookmark PDBookmarkAddNewSibling(PDBookmark bookmark, const char* title) {
  return edge([&] { return addNewItem(bookmark, title, PDBookmarkAddNext); });
}

void PDBookmarkAddChild(PDBookmark parent, PDBookmark item) {
  edge([&] {
    prepareLinking(item, parent);
    const PDBookmark last = lastChild(parent);
    require(!KelObjEqual(last, item), err::badOutline);
    if (isNull(last))
      KelDictPut(parent, atoms::First, item);
    else
      KelDictPut(last, atoms::Next, item);
    KelDictPut(item, atoms::Prev, last);
    KelDictRemove(item, atoms::Next);
    KelDictPut(parent, atoms::Last, item);
    finishLinking(item, parent);
  });
}

void PDBookmarkAddNext(PDBookmark bookmark, PDBookmark item) {
  edge([&] { linkBeside(bookmark, item, forward); });
}

void PDBookmarkAddPrev(PDBookmark bookmark, PDBookmark item) {
  edge([&] { linkBeside(bookmark, item, backward); });
}

void PDBookmarkAddSubtree(PDBookmark parent, PDBookmark root, const char* title) {
  edge([&] {
    const std::string_view bytes = terminatedTitle(title);
    changeBookmark(parent, atoms::Count, [&] {
      requireLinkable(root, parent);
      if (storedCount(root) <= 0) {
        const int32_t count = countVisibleBelow(root);
        require(count > 0, err::badOutline);
        putInteger(root, atoms::Count, count);
      }
      putString(root, atoms::Title, bytes);
      PDBookmarkAddChild(parent, root);
    });
  });
}

void PDBookmarkUnlink(PDBookmark bookmark) {
  edge([&] {
    require(isDict(bookmark), err::badBookmark);
    repairParent(bookmark);
    const PDBookmark parent = dictOf(bookmark, atoms::Parent);
    repairPrev(bookmark);
    PDBookmarkAdjustOpenCount(parent, -visibleCount(bookmark));
    bypass(bookmark, parent, forward);
    bypass(bookmark, parent, backward);
    finishUnlinking(bookmark);
  });
}

void PDBookmarkDestroy(PDBookmark bookmark) {
  edge([&] {
    require(isDict(bookmark) && !isPageOrCatalog(bookmark), err::badBookmark);
    destroySubtree(bookmark);
  });
}
