/* What the tree of bookmarks and its items share. */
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

/* `delta` more items show below `item`. Corrects it and its ancestors, up to the first closed one. */
void PDBookmarkAdjustOpenCount(PDBookmark item, int64_t delta);

}  // namespace tovk
