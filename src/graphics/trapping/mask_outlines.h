/* Traces the regions of a grid of cells into polygons that follow the cell edges. Meant for trapping hints,
 * which nothing in the library makes yet. */
#pragma once

#include <span>

#include "platform/graphics/geometry.h"
#include "support/memory.h"

namespace tovk {

inline constexpr uint8_t backgroundCell = 0xFF;

/* A closed polygon: the last point repeats the first. */
using MaskOutline = Vector<graphics::Point>;

/* `cells` holds rows of `width` bytes: 0 for a cell inside a region, else backgroundCell. Cells of regions
 * are overwritten. The grid must have a border of background, one cell wide. Grid coordinates exclude that
 * border: the cell at row 1, column 1 is at (0, 0), with its lower edge at y = 0. The returned points are
 * grid coordinates mapped by the inverse of the scale and translation of `matrix`. Outlines are returned
 * in reverse order of discovery. */
Vector<MaskOutline> TraceMaskOutlines(const graphics::Matrix& matrix, std::span<uint8_t> cells, size_t width);

}  // namespace tovk
