/* Outlines as Type 1 charstrings, with charstring encryption. */
#pragma once

#include "fonts/bytes.h"
#include "platform/graphics/path.h"

namespace tovk {

/* Returns the encrypted charstring of a glyph. `path` (y growing downward) and `width` are in ems and are
 * scaled by `unitsPerEm`. */
Vector<uint8_t> Type1Charstring(const graphics::Path& path, double width, int unitsPerEm);

}  // namespace tovk
