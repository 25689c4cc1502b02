/* The alternate description of the image at a point of a tagged page. */
#pragma once

#include "tovk/pd/types.h"

namespace tovk {

/* The Alt of the nearest element above that image which has one, as a new text; else null. Of overlapping
 * images the first in the order of the tree answers. Plug-ins reach it through a table, so it has C linkage.
 */
extern "C" BXText WXEGetAltTextAtPoint(PDPage page, BXFixed x, BXFixed y);

}  // namespace tovk
