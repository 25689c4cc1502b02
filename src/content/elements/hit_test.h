/* Hit testing of paths. Points and rectangles are in user space, into which the path's matrix maps. The
 * outline is flattened on a grid of 16 cells per unit (fewer far from the origin) and tested against the
 * cells that the point or rectangle covers. */
#pragma once

#include "content/elements/path.h"

namespace tovk {

/* Tests a point, with a tolerance of one grid cell on each side. */
bool PDEPathHitTestPoint(const PDEPathRec& path, BXFixed x, BXFixed y);
/* Whether the path's stroke or fill overlaps `rect`, which must be normalized. */
bool PDEPathHitTestRect(const PDEPathRec& path, const BXFixedRect& rect);

}  // namespace tovk
