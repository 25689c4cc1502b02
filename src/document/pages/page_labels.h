/* Adjust the page label ranges when pages are inserted, deleted or moved. */
#pragma once

#include "tovk/pd/types.h"

namespace tovk {

/* `count` pages were inserted after the page of index `after`. */
void PDDocShiftPageLabelsForInsert(PDDoc doc, int32_t after, int32_t count);
/* `count` pages were deleted, the first of which had the index `first`. */
void PDDocShiftPageLabelsForDelete(PDDoc doc, int32_t first, int32_t count);
/* The page of index `page` was moved to follow the page of index `moveAfter`. Both indexes are from before
 * the move. */
void PDDocMovePageLabels(PDDoc doc, int32_t page, int32_t moveAfter);

}  // namespace tovk
