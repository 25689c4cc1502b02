/* The outlines of the regions of a cell map, as polygons along the cell edges. For trapping hints. */
#pragma once

#include <span>

#include "platform/graphics/geometry.h"
#include "support/memory.h"

namespace tovk {

inline constexpr uint8_t backgroundCell = 0xFF;

/* A closed polygon: the last point repeats the first. */
using MaskOutline = Vector<graphics::Point>;

/* `cells` holds rows of `width` bytes: 0 for a region, else backgroundCell. The map has a border of
 * background, one cell wide, so that cell (1, 1) is position (0, 0); its lower edge is at y = 0. Region cells
 * are overwritten. Points are mapped by the inverse of the matrix's scale and translation. The outline that
 * is found last comes first. */
Vector<MaskOutline> TraceMaskOutlines(const graphics::Matrix& matrix, std::span<uint8_t> cells, size_t width);

}  // namespace tovk
