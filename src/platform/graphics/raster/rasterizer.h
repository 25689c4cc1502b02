/* Turns polygons into shapes.
 *
 * There is one accumulator ("cell") per pixel. Each edge adds a signed area to the cells that it crosses,
 * such that the sum of a row's cells up to a pixel is that pixel's coverage. A bit set records which cells
 * were touched. A sweep over those cells gives runs of equal coverage, and resets the cells to zero. The
 * cost follows the length of the outline, not the area inside. */
#pragma once

#include "platform/graphics/raster/polygons.h"
#include "platform/graphics/raster/shape.h"

namespace tovk::graphics {

class Rasterizer {
 public:
  /* `out` becomes the part of the polygons inside `clip`. */
  void fill(const Polygons& polygons, bool evenOdd, const IntRect& clip, Shape& out);

 private:
  void edge(Point from, Point to);
  void rowEdge(int row, double left, double right, int height);
  void sweep(bool evenOdd, int left, Shape& out);

  int width_ = 0, height_ = 0; /* size in pixels of the horizontal band being filled */
  size_t stride_ = 0, words_ = 0;
  std::vector<uint32_t> cells_; /* all zero between fills; sums may wrap at extreme winding numbers */
  std::vector<uint64_t> touched_;
};

}  // namespace tovk::graphics
