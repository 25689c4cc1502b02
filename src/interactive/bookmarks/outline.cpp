/* The tree of bookmarks: following, making and cutting its links. */
#include "document/document.h"
#include "document/read_ahead.h"
#include "interactive/bookmarks/bookmark.h"
#include "interactive/entries.h"
#include "objects/guarded_walks.h"
#include "support/notifications.h"

namespace tovk {
namespace {

/* The keys that lead along a row of siblings, in one direction or the other. */
struct Direction {
  BXAtom onward, back;
  BXAtom end; /* the parent's link to the item where the row ends */
};
constexpr Direction forward = {atoms::Next, atoms::Prev, atoms::Last};
constexpr Direction backward = {atoms::Prev, atoms::Next, atoms::First};

PDBookmark follow(PDBookmark item, BXAtom key) {
  return edge([&] { return isNull(item) ? kelNullObj : KelDictGet(item, key); });
}

/* The rows that an item takes in its parent's Count: its own and those visible below it. */
int64_t rowsOf(PDBookmark item) { return int64_t{1} + PDBookmarkGetCount(item); }

/* A title that ends in a zero byte or, after a byte-order mark, in a zero unit. */
std::string_view terminatedTitle(const char* title) {
  require(title);
  const std::string_view bytes = title;
  if (!bytes.starts_with("\xFE\xFF") && !bytes.starts_with("\xFF\xFE")) return bytes;
  size_t length = 2;
  while (title[length] || title[length + 1]) length += 2;
  return {title, length};
}

void requireLinkable(PDBookmark item, PDBookmark place) {
  require(isDict(item) && isDict(place), err::badBookmark);
  const KelObj ancestor =
      findAlong(place, atoms::Parent, [&](KelObj other) { return KelObjEqual(other, item); });
  require(isNull(ancestor), err::badOutline);
}

/* Some files have First without Last. */
PDBookmark lastChild(PDBookmark parent) {
  PDBookmark last = dictOf(parent, atoms::Last);
  if (isNull(last))
    forEachAlong(KelDictGet(parent, atoms::First), atoms::Next, [&](KelObj child) { last = child; });
  return last;
}

void finishLinking(PDBookmark item, PDBookmark parent) {
  KelDictPut(item, atoms::Parent, parent);
  PDBookmarkAdjustOpenCount(parent, rowsOf(item));
  BXNotifyBookmarkDidAdd(item);
}

void linkBeside(PDBookmark sibling, PDBookmark item, const Direction& direction) {
  requireLinkable(item, sibling);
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

/* Makes the links that lead to `item` from one side pass over it. */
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
  require(isDict(place), err::badBookmark);
  const PDBookmark item = KelNewDict(KelObjGetDoc(place), true, 3);
  putString(item, atoms::Title, bytes);
  link(place, item);
  BXNotifyBookmarkDidCreate(item);
  return item;
}

int32_t countVisibleBelow(PDBookmark root) {
  int32_t count = -1; /* the root is visited too */
  Visited listed;
  listed.first(root);
  Vector<PDBookmark> pending{root};
  while (!pending.empty()) {
    const PDBookmark item = pending.back();
    pending.pop_back();
    ++count;
    if (count > 0 && storedCount(item) <= 0) continue;
    for (KelObj child = KelDictGet(item, atoms::First); isDict(child) && listed.first(child);
         child = KelDictGet(child, atoms::Next))
      pending.push_back(child);
  }
  return count;
}

/* One step of destroying a subtree: an item is announced before its children and destroyed after them. */
struct DestroyStep {
  PDBookmark item;
  PDBookmark parent; /* the item it was found under, whatever its Parent says; null for the top */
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
      if (!isDict(step.item) || !visited.first(step.item)) continue;
      if (!isNull(step.parent)) pending.push_back({KelDictGet(step.item, atoms::Next), step.parent, true});
      pending.push_back({step.item, step.parent, false});
      pending.push_back({KelDictGet(step.item, atoms::First), step.item, true});
    }
    plan.push_back(step);
  }
  return plan;
}

/* Items below the top leave the Counts alone: unlinking the top takes all their rows at once. */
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
  require(!firstError, firstError);
}

}  // namespace
}  // namespace tovk

using namespace tovk;

PDBookmark PDDocGetBookmarkRoot(PDDoc doc) {
  return edge([&] {
    PDDocRec& record = checked(doc);
    PDDocReadAheadBookmarks(doc);
    PDBookmark root = PDDocOutlineRoot(doc);
    if (!isNull(root)) return root;
    const KeepModifiedFlag unmodified(record.kel);
    root = KelNewDict(record.kel, true, 2);
    putInteger(root, atoms::Count, 0);
    putName(root, atoms::Type, atoms::Outlines);
    KelDictPut(record.catalog, atoms::Outlines, root);
    return root;
  });
}

PDBookmark PDBookmarkGetParent(PDBookmark bookmark) { return follow(bookmark, atoms::Parent); }
PDBookmark PDBookmarkGetFirstChild(PDBookmark bookmark) { return follow(bookmark, atoms::First); }
PDBookmark PDBookmarkGetLastChild(PDBookmark bookmark) { return follow(bookmark, atoms::Last); }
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
    requireLinkable(item, parent);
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
    const PDBookmark parent = dictOf(bookmark, atoms::Parent);
    PDBookmarkAdjustOpenCount(parent, -rowsOf(bookmark));
    bypass(bookmark, parent, forward);
    bypass(bookmark, parent, backward);
    finishUnlinking(bookmark);
  });
}

void PDBookmarkDestroy(PDBookmark bookmark) {
  edge([&] {
    require(isDict(bookmark), err::badBookmark);
    destroySubtree(bookmark);
  });
}
