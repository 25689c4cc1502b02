/* What the outline (outline.cpp) and the entries of its items (bookmark.cpp) share. */
#pragma once

#include "support/notifications.h"
#include "tovk/pd/bookmarks.h"

namespace tovk {

/* Runs `change` between BookmarkWillChange and BookmarkDidChange; a failure skips the second. */
template <class F>
void changeBookmark(PDBookmark item, BXAtom key, F&& change) {
  BXNotifyBookmarkWillChange(item, key);
  change();
  BXNotifyBookmarkDidChange(item, key, 0);
}

/* Count, or 0. A positive one is the number of items visible below an open item; a negative one the number
 * that opening a closed item would show. */
int32_t storedCount(PDBookmark item);

/* Counts the descendants that are visible when `root` is open, whatever its own Count says. */
int32_t countVisibleBelow(PDBookmark root);

/* Adds `delta` visible descendants to the Count of `item` and of its ancestors, up to the first closed
 * one. */
void PDBookmarkAdjustOpenCount(PDBookmark item, int64_t delta);

}  // namespace tovk
