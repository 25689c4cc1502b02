#include "printing/port/far_paths.h"

#include <algorithm>

namespace tovk {
namespace {

using graphics::Path;
using graphics::Point;
using graphics::Rect;

/* Builds the confined path. All its methods take the points of the original path. */
class Confiner {
 public:
  explicit Confiner(const Rect& box) : box_(box) {}

  void moveTo(Point to) {
    result.moveTo(clamped(to));
    start_ = current_ = to;
    isOpen_ = false;
  }

  /* Splits the line where it crosses the extended edges of the box. Clamping keeps each piece straight. */
  void lineTo(Point to) {
    const Point from = std::exchange(current_, to);
    for (const Point crossing : crossingsOf(from, to)) result.lineTo(clamped(crossing));
    result.lineTo(clamped(to));
    isOpen_ = true;
  }

  /* Halves the curve until each piece lies wholly inside the box, or wholly beyond one of its edges. */
  void curveTo(Point first, Point second, Point to, int depth = 0) {
    constexpr int mostHalvings = 24;
    const Point from = current_;
    const auto [left, right] = std::minmax({from.x, first.x, second.x, to.x});
    const auto [bottom, top] = std::minmax({from.y, first.y, second.y, to.y});
    if (left >= box_.x0 && right <= box_.x1 && bottom >= box_.y0 && top <= box_.y1) {
      result.curveTo(first, second, to);
      current_ = to;
      isOpen_ = true;
      return;
    }
    const bool touchesBox = right > box_.x0 && left < box_.x1 && top > box_.y0 && bottom < box_.y1;
    if (!touchesBox || depth == mostHalvings) return lineTo(to);
    const auto middle = [](Point a, Point b) { return (a + b) * 0.5; };
    const Point a = middle(from, first), b = middle(first, second), c = middle(second, to);
    curveTo(a, middle(a, b), middle(middle(a, b), middle(b, c)), depth + 1);
    curveTo(middle(b, c), c, to, depth + 1);
  }

  void closePath() {
    for (const Point crossing : crossingsOf(current_, start_)) result.lineTo(clamped(crossing));
    result.closePath();
    current_ = start_;
    isOpen_ = false;
  }

  bool hasOpenSubpath() const { return isOpen_; }

  Path result;

 private:
  Point clamped(Point p) const {
    return {std::clamp(p.x, box_.x0, box_.x1), std::clamp(p.y, box_.y0, box_.y1)};
  }

  /* Returns the points where a line crosses the extended edges of the box, in the order from `from` to `to`.
   */
  std::vector<Point> crossingsOf(Point from, Point to) const {
    /* Interpolates from the end nearer to the origin, since the other may be too large to add to. */
    const auto [near, far] = length(from) <= length(to) ? std::pair(from, to) : std::pair(to, from);
    const Point way = far - near;
    std::vector<Point> crossings;
    for (const double x : {box_.x0, box_.x1})
      if ((near.x < x) != (far.x < x)) crossings.push_back({x, near.y + way.y * ((x - near.x) / way.x)});
    for (const double y : {box_.y0, box_.y1})
      if ((near.y < y) != (far.y < y)) crossings.push_back({near.x + way.x * ((y - near.y) / way.y), y});
    const Point direction = to - from;
    std::ranges::sort(crossings, {}, [&](Point p) { return p.x * direction.x + p.y * direction.y; });
    return crossings;
  }

  const Rect box_;
  Point start_, current_; /* of the subpath, not clamped */
  bool isOpen_ = false;   /* the subpath has segments and is not closed */
};

}  // namespace

Path confinedTo(const Rect& box, const Path& path, bool closesSubpaths) {
  Confiner confiner(box);
  const auto endSubpath = [&] {
    if (closesSubpaths && confiner.hasOpenSubpath()) confiner.closePath();
  };
  const Point* p = path.points.data();
  if (!path.points.empty() && path.steps[0] != Path::move) confiner.moveTo(*p);
  for (const Path::Step step : path.steps) {
    switch (step) {
      case Path::move:
        endSubpath();
        confiner.moveTo(*p++);
        break;
      case Path::line: confiner.lineTo(*p++); break;
      case Path::curve:
        confiner.curveTo(p[0], p[1], p[2]);
        p += 3;
        break;
      case Path::close: confiner.closePath(); break;
    }
  }
  endSubpath();
  return std::move(confiner.result);
}

}  // namespace tovk
