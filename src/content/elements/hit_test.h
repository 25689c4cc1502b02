/* Whether a path paints at a place. Its outline is flattened on a grid of 16 cells to the unit (fewer far
 * from the origin), and tested against the cells that the place covers. */
#pragma once

#include "content/elements/path.h"

namespace tovk {

/* With a tolerance of one cell on each side. */
bool PDEPathHitTestPoint(const PDEPathRec& path, BXFixed x, BXFixed y);
/* `rect` is normalized. */
bool PDEPathHitTestRect(const PDEPathRec& path, const BXFixedRect& rect);

}  // namespace tovk
