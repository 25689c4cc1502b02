/* An area of pixels with soft edges, as runs of equal coverage. Fills, strokes, glyphs and clips are all
 * shapes: the rasterizer makes them, and the compositor paints through them. */
#pragma once

#include <algorithm>
#include <memory>
#include <vector>

#include "platform/graphics/geometry.h"

namespace tovk::graphics {

struct Run {
  int32_t x;
  uint32_t length : 24;
  uint32_t coverage : 8; /* 1 to 255 */
  int end() const { return x + static_cast<int>(length); }
};

inline constexpr int longestRun = (1 << 24) - 1;

class Shape {
 public:
  struct Row {
    const Run *first, *last;
    const Run* begin() const { return first; }
    const Run* end() const { return last; }
  };

  /* Clears the shape and begins at row `top`. Add each row's runs, then call endRow. */
  void start(int top) {
    top_ = top;
    runs_.clear();
    ends_.clear();
  }
  void add(int x, int end, int coverage) {
    for (; end - x > longestRun; x += longestRun)
      runs_.push_back({x, longestRun, static_cast<uint32_t>(coverage)});
    runs_.push_back({x, static_cast<uint32_t>(end - x), static_cast<uint32_t>(coverage)});
  }
  void endRow() { ends_.push_back(static_cast<uint32_t>(runs_.size())); }

  /* Sets the shape from one byte of coverage for each pixel of `box`. */
  void assign(const uint8_t* coverage, ptrdiff_t rowBytes, const IntRect& box);

  int top() const { return top_; }
  int bottom() const { return top_ + static_cast<int>(ends_.size()); }
  bool empty() const { return runs_.empty(); }
  size_t bytes() const { return runs_.size() * sizeof(Run) + ends_.size() * sizeof(uint32_t); }
  /* The runs of row `y`, from left to right; none outside the shape. */
  Row row(int y) const {
    if (y < top_ || y >= bottom()) return {nullptr, nullptr};
    const size_t i = static_cast<size_t>(y - top_);
    return {runs_.data() + (i ? ends_[i - 1] : 0), runs_.data() + ends_[i]};
  }

  IntRect bounds() const;
  /* Whether the shape fully covers every pixel of its bounds. */
  bool isBox() const;
  /* Whether the shape covers at least half of any pixel. */
  bool isThick() const {
    return std::ranges::any_of(runs_, [](const Run& run) { return run.coverage >= 128; });
  }

 private:
  int top_ = 0;
  std::vector<Run> runs_;
  std::vector<uint32_t> ends_;
};

/* Multiplies the coverages of two shapes. */
Shape intersection(const Shape& a, const Shape& b);

/* Calls f(x, end, coverage) for the part of `row`, moved by `dx`, between `left` and `right`. Its coverage is
 * multiplied by that of `clip`, if there is one. */
template <class F>
void eachRun(Shape::Row row, int dx, const Shape::Row* clip, int left, int right, F&& f) {
  const Run* c = clip ? clip->first : nullptr;
  for (const Run& run : row) {
    const int x = std::max(run.x + dx, left), end = std::min(run.end() + dx, right);
    if (x >= end) continue;
    if (!clip) {
      f(x, end, static_cast<int>(run.coverage));
      continue;
    }
    while (c != clip->last && c->end() <= x) ++c;
    for (const Run* k = c; k != clip->last && k->x < end; ++k) {
      const int v = run.coverage == 255  ? k->coverage
                    : k->coverage == 255 ? run.coverage
                                         : (run.coverage * k->coverage + 127) / 255;
      if (v) f(std::max(x, k->x), std::min(end, k->end()), v);
    }
  }
}

}  // namespace tovk::graphics
