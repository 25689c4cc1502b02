/* What the outline (outline.cpp) and the entries of its items (bookmark.cpp) share. */
#pragma once

#include "support/notifications.h"
#include "tovk/pd/bookmarks.h"

namespace tovk {

/* Runs `change` between the BookmarkWillChange and BookmarkDidChange notifications. If `change` raises,
 * BookmarkDidChange is not sent. */
template <class F>
void changeBookmark(PDBookmark item, BXAtom key, F&& change) {
  BXNotifyBookmarkWillChange(item, key);
  change();
  BXNotifyBookmarkDidChange(item, key, 0);
}

/* Returns the item's Count entry, or 0 without one. A positive Count is the number of items visible below
 * an open item. A negative Count marks a closed item; its magnitude is the number that opening would show. */
int32_t storedCount(PDBookmark item);

/* Counts the descendants that are visible when `root` is open, whatever its own Count says. */
int32_t countVisibleBelow(PDBookmark root);

/* Adds `delta` visible descendants to the Count of `item` and of its ancestors, up to the first closed
 * one. */
void PDBookmarkAdjustOpenCount(PDBookmark item, int64_t delta);

}  // namespace tovk
