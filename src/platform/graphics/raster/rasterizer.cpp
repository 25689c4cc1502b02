#include "platform/graphics/raster/rasterizer.h"

#include <bit>
#include <utility>

namespace tovk::graphics {
namespace {

/* Both coordinates count 1/256 pixels. The area of a cell is height times twice the mean width, so that a
 * full pixel is 2^17. */
constexpr int unit = 256;
constexpr uint32_t fullPixel = 2 * unit * unit;

/* Cells that are filled at a time. A band of few stays in the cache; but all edges are looked at for each. */
constexpr size_t leastBandCells = 1 << 16, mostBandCells = 1 << 21;

int coverageOf(uint32_t sum, bool evenOdd) {
  const int32_t winding = static_cast<int32_t>(sum);
  uint32_t area = winding < 0 ? 0u - sum : sum;
  if (evenOdd) {
    area &= 2 * fullPixel - 1;
    if (area > fullPixel) area = 2 * fullPixel - area;
  }
  return area >= fullPixel ? 255 : static_cast<int>((area * 255 + fullPixel / 2) >> 17);
}

}  // namespace

void Rasterizer::fill(const Polygons& polygons, bool evenOdd, const IntRect& clip, Shape& out) {
  const IntRect box = pixelsOf(polygons.bounds()) & clip;
  out.start(box.y0);
  if (box.empty()) return;

  width_ = box.width();
  stride_ = static_cast<size_t>(width_) + 2; /* an edge on the right border touches two cells beyond it */
  words_ = stride_ / 64 + 1;
  const size_t bandCells = std::clamp(polygons.points.size() * 64, leastBandCells, mostBandCells);
  const int band =
      static_cast<int>(std::clamp<size_t>(bandCells / stride_, 1, static_cast<size_t>(box.height())));
  if (cells_.size() < stride_ * band) cells_.resize(stride_ * band);
  if (touched_.size() < words_ * band) touched_.resize(words_ * band);

  for (int top = box.y0; top < box.y1; top += band) {
    height_ = std::min(band, box.y1 - top);
    const Point origin{static_cast<double>(box.x0), static_cast<double>(top)};
    uint32_t i = 0;
    for (const Polygons::Chain& chain : polygons.chains) {
      Point last = polygons.points[chain.end - 1] - origin;
      for (; i < chain.end; ++i) {
        const Point next = polygons.points[i] - origin;
        edge(last, next);
        last = next;
      }
    }
    sweep(evenOdd, box.x0, out);
  }
}

/* Clips an edge to the band and hands it on row by row. What lies left of the band still counts for all
 * pixels of the row, so it runs along the left border; what lies right of it counts for none. */
void Rasterizer::edge(Point from, Point to) {
  if (from.y == to.y) return;
  int sign = 1;
  if (from.y > to.y) std::swap(from, to), sign = -1;
  if (to.y <= 0 || from.y >= height_) return;
  if (from.x >= width_ && to.x >= width_) return;
  constexpr double steepest = 1e18; /* so that nothing times nothing is nothing */
  const double slope = std::clamp((to.x - from.x) / (to.y - from.y), -steepest, steepest);
  if (from.y < 0) from = {from.x - from.y * slope, 0};
  if (to.y > height_) to = {to.x + (height_ - to.y) * slope, static_cast<double>(height_)};

  auto inside = [&](Point a, Point b) {
    const int y0 = static_cast<int>(a.y * unit + 0.5), y1 = static_cast<int>(b.y * unit + 0.5);
    if (y0 == y1) return;
    const double right = static_cast<double>(width_) * unit;
    auto fixedX = [&](double x) { return static_cast<int>(std::clamp(x * unit + 0.5, 0.0, right)); };
    int row = y0 / unit, x = fixedX(a.x), y = y0;
    for (const int lastRow = (y1 - 1) / unit; row < lastRow; ++row) {
      const int bottom = (row + 1) * unit, next = fixedX(a.x + (row + 1 - a.y) * slope);
      rowEdge(row, x, next, (bottom - y) * sign);
      x = next, y = bottom;
    }
    rowEdge(row, x, fixedX(b.x), (y1 - y) * sign);
  };

  /* Cut where it crosses the borders; the pieces between are as they were. */
  double cuts[2];
  int count = 0;
  for (const double border : {0.0, static_cast<double>(width_)})
    if ((from.x < border) != (to.x < border)) cuts[count++] = from.y + (border - from.x) / slope;
  if (count == 2 && cuts[0] > cuts[1]) std::swap(cuts[0], cuts[1]);
  Point start = from;
  for (int i = 0; i < count; ++i) {
    const double y = std::clamp(cuts[i], start.y, to.y);
    const Point cut{from.x + (y - from.y) * slope, y};
    inside(start, cut);
    start = cut;
  }
  inside(start, to);
}

/* An edge within one row, from `from` to `to` in 1/256 pixels, spanning `height` (negative when it runs up).
 */
void Rasterizer::rowEdge(int row, int from, int to, int height) {
  uint32_t* cells = cells_.data() + static_cast<size_t>(row) * stride_;
  uint64_t* touched = touched_.data() + static_cast<size_t>(row) * words_;
  if (from > to) std::swap(from, to);
  auto add = [&](int cell, int h, int widths) {
    cells[cell] += static_cast<uint32_t>(h * (2 * unit - widths));
    cells[cell + 1] += static_cast<uint32_t>(h * widths);
    touched[cell / 64] |= uint64_t{1} << (cell % 64);
  };
  int cell = from / unit;
  const int lastCell = to / unit;
  if (cell == lastCell) return add(cell, height, from % unit + to % unit);

  const double rise = static_cast<double>(height) / (to - from);
  int done = 0, left = from % unit;
  for (; cell < lastCell; ++cell, left = 0) {
    const int reached = static_cast<int>(rise * ((cell + 1) * unit - from));
    add(cell, reached - done, left + unit);
    done = reached;
  }
  add(cell, height - done, to % unit);
}

void Rasterizer::sweep(bool evenOdd, int left, Shape& out) {
  for (int row = 0; row < height_; ++row, out.endRow()) {
    uint32_t* cells = cells_.data() + static_cast<size_t>(row) * stride_;
    uint64_t* touched = touched_.data() + static_cast<size_t>(row) * words_;
    uint32_t sum = 0;
    int start = 0, coverage = 0;
    uint64_t carry = 0;
    auto change = [&](int x, int next) {
      if (coverage && x > start) out.add(left + start, left + x, coverage);
      start = x, coverage = next;
    };
    for (size_t word = 0; word < words_; ++word) {
      const uint64_t marks = touched[word];
      if (!(marks | carry)) continue;
      touched[word] = 0;
      /* An edge changes its own cell and the one after it. */
      for (uint64_t bits = marks | marks << 1 | carry; bits; bits &= bits - 1) {
        const int x = static_cast<int>(word * 64) + std::countr_zero(bits);
        sum += std::exchange(cells[x], 0);
        if (x >= width_) continue;
        if (const int next = coverageOf(sum, evenOdd); next != coverage) change(x, next);
      }
      carry = marks >> 63;
    }
    change(width_, 0);
  }
}

}  // namespace tovk::graphics
