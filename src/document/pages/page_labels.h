/* Adjust the page label ranges when pages are inserted, deleted or moved. */
#pragma once

#include "tovk/pd/types.h"

namespace tovk {

void PDDocShiftPageLabelsForInsert(PDDoc doc, int32_t after, int32_t count);
void PDDocShiftPageLabelsForDelete(PDDoc doc, int32_t first, int32_t count);
void PDDocMovePageLabels(PDDoc doc, int32_t page, int32_t moveAfter);

}  // namespace tovk
