/* Destinations, for the layers above. */
#pragma once

#include "tovk/pd/types.h"

namespace tovk {

/* The page that a destination shows, or -1 when the document has no such page. */
int32_t PDViewDestGetValidPageNum(PDViewDest dest, PDDoc doc);

}  // namespace tovk
