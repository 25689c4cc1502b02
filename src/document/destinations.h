/* Destinations, for the layers above. */
#pragma once

#include "tovk/pd/types.h"

namespace tovk {

/* Returns the index of the destination's page, or -1 if the document has no such page. */
int32_t PDViewDestGetValidPageNum(PDViewDest dest, PDDoc doc);

}  // namespace tovk
