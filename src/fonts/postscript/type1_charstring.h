/* Outlines as Type 1 charstrings, with charstring encryption. */
#pragma once

#include "fonts/bytes.h"
#include "platform/graphics/path.h"

namespace tovk {

/* Path and width are in ems, the path with y growing downward; the charstring has `unitsPerEm` units to the
 * em. */
Vector<uint8_t> Type1Charstring(const graphics::Path& path, double width, int unitsPerEm);

}  // namespace tovk
