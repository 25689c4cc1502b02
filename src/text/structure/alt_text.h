/* The alternate description of the image at a point of a tagged page. */
#pragma once

#include "tovk/pd/types.h"

namespace tovk {

/* Returns the Alt of the image's nearest structure ancestor that has one, as a new text that the caller
 * frees; else null. If images overlap, the first in structure order wins. Plug-ins call this through an
 * HFT, so it has C linkage. */
extern "C" BXText WXEGetAltTextAtPoint(PDPage page, BXFixed x, BXFixed y);

}  // namespace tovk
