/* Printers fail on paths with points very far from the page, or take hours to dash them. */
#pragma once

#include "platform/graphics/ports/port.h"

namespace tovk {

/* Returns a path that lies within `box`, and has the same shape and winding numbers as `path` inside it. The
 * parts outside are moved onto the edges of the box. Set `closesSubpaths` if the path will be filled or used
 * as a clip. The dashes of a stroke may shift along the path. */
graphics::Path confinedTo(const graphics::Rect& box, const graphics::Path& path, bool closesSubpaths);

}  // namespace tovk
