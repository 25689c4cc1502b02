/*
 * Builds shapes row by row from coverage bytes or from two other shapes, and measures them by
 * walking their runs.
 */
#include "platform/graphics/raster/shape.h"

#include <climits>

namespace tovk::graphics {

void Shape::assign(const uint8_t* coverage, ptrdiff_t rowBytes, const IntRect& box) {
  start(box.y0);
  const int width = box.width();
  for (int y = box.y0; y < box.y1; ++y, coverage += rowBytes) {
    for (int x = 0, end; x < width; x = end) {
      for (end = x + 1; end < width && coverage[end] == coverage[x];) ++end;
      // Zero coverage becomes a gap: bytes 0 0 9 9 with x0 = 5 give one run from 7 to 9.
      if (coverage[x]) add(box.x0 + x, box.x0 + end, coverage[x]);
    }
    // Blank rows need this too, because row() finds a row by its index in ends_.
    endRow();
  }
}

IntRect Shape::bounds() const {
  IntRect box{INT_MAX, INT_MAX, INT_MIN, INT_MIN};
  for (int y = top(); y < bottom(); ++y) {
    const Row runs = row(y);
    if (runs.first == runs.last) continue;
    // Relies on runs being ordered from left to right.
    box = {std::min(box.x0, runs.first->x), std::min(box.y0, y), std::max(box.x1, runs.last[-1].end()),
           y + 1};
  }
  return box.x0 == INT_MAX ? IntRect{} : box;
}

bool Shape::isBox() const {
  const IntRect box = bounds();
  for (int y = box.y0; y < box.y1; ++y) {
    int x = box.x0;
    for (const Run& run : row(y)) {
      if (run.x != x || run.coverage != 255) return false;
      x = run.end();
    }
    // Catches blank rows and rows that end early.
    if (x != box.x1) return false;
  }
  return true;
}

Shape intersection(const Shape& a, const Shape& b) {
  Shape both;
  const int top = std::max(a.top(), b.top()), bottom = std::min(a.bottom(), b.bottom());
  both.start(top);
  for (int y = top; y < bottom; ++y) {
    const Shape::Row clip = b.row(y);
    // Products that round to 0, such as 10 times 10, add no run.
    eachRun(a.row(y), 0, &clip, INT_MIN, INT_MAX,
            [&](int x, int end, int coverage) { both.add(x, end, coverage); });
    both.endRow();
  }
  return both;
}

}  // namespace tovk::graphics
