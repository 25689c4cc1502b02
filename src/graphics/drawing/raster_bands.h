/* Draws on a raster port in horizontal bands.
 *
 * Each open transparency group, soft mask and pattern needs pixels of its own for all that is being drawn. In
 * bands, these take the same memory however large the picture is. */
#pragma once

#include <functional>

#include "frame/bindings/qel.h"

namespace tovk {

/* Draws one band. `bounds` is the band in user space. Returns whether to go on. */
using DrawBand = std::function<bool(const graphics::IntRect& pixels, const graphics::Rect& bounds)>;

/* Calls `draw` for each band of the pixels that `area` touches, from the top, with the port clipped to that
 * band, and to `area` if it lies at an angle. `area` is in user space. `hasGroups` says that transparency
 * groups may be opened, and makes the bands lower. */
void drawInBands(qel::RasterPort& port, const graphics::Rect& area, bool hasGroups, const DrawBand& draw);

}  // namespace tovk
