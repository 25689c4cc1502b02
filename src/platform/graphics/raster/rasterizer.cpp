#include "platform/graphics/raster/rasterizer.h"

#include <bit>
#include <utility>

#include "support/errors.h"

namespace tovk::graphics {
namespace {

/* Coordinates are in 1/256 of a pixel. A "cell" accumulates the area covered in one pixel. The area is
 * stored doubled (height times the sum of two widths), so a full pixel is 2^17. */
constexpr int unit = 256;
constexpr uint32_t fullPixel = 2 * unit * unit;

/* Polygons are filled in horizontal bands of this many cells. A small band fits the CPU cache, but every
 * band must scan all edges. */
constexpr size_t leastBandCells = 1 << 16, mostBandCells = 1 << 21;

/* Rounds to an integer by adding and subtracting 1.5 x 2^52, which avoids a library call. */
double nearestWhole(double value) {
  constexpr double shifter = 0x1.8p52;
  return value + shifter - shifter;
}

Point onGrid(Point p) {
  constexpr double farthest = 1e30; /* keeps every difference and slope finite */
  return {nearestWhole(std::clamp(p.x * unit, -farthest, farthest)),
          nearestWhole(std::clamp(p.y * unit, -farthest, farthest))};
}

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
  /* If memory runs out, the next fill must not find cells of this one. */
  auto forgetCells = onFailure([&] {
    cells_.clear();
    touched_.clear();
  });

  for (int top = box.y0; top < box.y1; top += band) {
    height_ = std::min(band, box.y1 - top);
    const Point corner = Point{static_cast<double>(box.x0), static_cast<double>(top)} * unit;
    uint32_t i = 0;
    for (const Polygons::Chain& chain : polygons.chains) {
      Point last = onGrid(polygons.points[chain.end - 1]) - corner;
      for (; i < chain.end; ++i) {
        const Point next = onGrid(polygons.points[i]) - corner;
        edge(last, next);
        last = next;
      }
    }
    sweep(evenOdd, box.x0, out);
  }
}

/* Splits an edge at pixel rows and passes each piece to rowEdge. The end points are in 1/256 of a pixel,
 * from the top left corner of the band. Where the edge crosses a row is computed from its end points
 * alone, so a pixel gets the same coverage under any clip. */
void Rasterizer::edge(Point from, Point to) {
  int sign = 1;
  if (from.y > to.y) {
    std::swap(from, to);
    sign = -1;
  }
  const double right = static_cast<double>(width_) * unit, bottom = static_cast<double>(height_) * unit;
  if (!(from.y < to.y && to.y > 0 && from.y < bottom) || (from.x >= right && to.x >= right)) return;
  const int firstY = static_cast<int>(std::max(from.y, 0.0)),
            lastY = static_cast<int>(std::min(to.y, bottom));
  const double slope = (to.x - from.x) / (to.y - from.y);
  auto xAt = [&](int y) { return from.x + nearestWhole((y - from.y) * slope); };

  double x = from.y < 0 ? xAt(0) : from.x;
  for (int y = firstY, row = firstY / unit; y < lastY; ++row) {
    const int nextY = std::min((row + 1) * unit, lastY);
    const double nextX = nextY == to.y ? to.x : xAt(nextY);
    rowEdge(row, std::min(x, nextX), std::max(x, nextX), (nextY - y) * sign);
    x = nextX;
    y = nextY;
  }
}

/* Adds to the cells a piece of an edge that lies within one pixel row. The piece spans x from `left` to
 * `right`, and `height` vertically (negative when it runs up), all in 1/256 of a pixel. A part left of the
 * band counts for all pixels of the row; a part right of the band counts for none. */
inline void Rasterizer::rowEdge(int row, double left, double right, int height) {
  uint32_t* cells = cells_.data() + static_cast<size_t>(row) * stride_;
  uint64_t* touched = touched_.data() + static_cast<size_t>(row) * words_;
  auto add = [&](unsigned cell, int h, int widths) {
    cells[cell] += static_cast<uint32_t>(h * (2 * unit - widths));
    cells[cell + 1] += static_cast<uint32_t>(h * widths);
    touched[cell / 64] |= uint64_t{1} << (cell % 64);
  };
  const double border = static_cast<double>(width_) * unit;
  if (right <= 0) return add(0, height, 0);
  if (!(left < border && right > 0)) return;
  const auto from = static_cast<unsigned>(std::max(left, 0.0)),
             to = static_cast<unsigned>(std::min(right, border));
  unsigned cell = from / unit;
  const unsigned lastCell = to / unit;
  if (cell == lastCell && left >= 0) return add(cell, height, static_cast<int>(from % unit + to % unit));

  const double rise = height / (right - left);
  int done = left < 0 ? static_cast<int>(rise * -left) : 0;
  if (done != 0) add(0, done, 0);
  for (int entry = static_cast<int>(from % unit); cell < lastCell; ++cell) {
    const int reached = static_cast<int>(rise * ((cell + 1) * unit - left));
    add(cell, reached - done, std::exchange(entry, 0) + unit);
    done = reached;
  }
  add(cell, height - done, static_cast<int>(to % unit));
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
      start = x;
      coverage = next;
    };
    for (size_t word = 0; word < words_; ++word) {
      const uint64_t marks = touched[word];
      if (!(marks | carry)) continue;
      touched[word] = 0;
      /* `touched` marks only an edge's own cell, but the edge also changed the next one. `marks << 1` and
       * `carry` include that cell. */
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
