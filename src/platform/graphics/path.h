/* A path as the caller built it: lines and cubic curves in user space. */
#pragma once

#include <vector>

#include "platform/graphics/geometry.h"

namespace tovk::graphics {

class Path {
 public:
  enum Step : uint8_t { move, line, curve, close };

  /* A moveto right after another one replaces it. */
  void moveTo(Point p) {
    if (!steps.empty() && steps.back() == move) {
      steps.pop_back();
      points.pop_back();
    }
    add(move, {p});
    start_ = p;
  }
  void lineTo(Point p) { add(line, {p}); }
  void curveTo(Point p, Point q, Point r) { add(curve, {p, q, r}); }
  void closePath() {
    if (steps.empty()) return;
    add(close, {});
    current_ = start_;
  }
  void rect(double x0, double y0, double x1, double y1) {
    moveTo({x0, y0});
    lineTo({x1, y0});
    lineTo({x1, y1});
    lineTo({x0, y1});
    closePath();
  }
  void append(const Path& other, const Matrix& matrix) {
    steps.insert(steps.end(), other.steps.begin(), other.steps.end());
    for (Point p : other.points) points.push_back(matrix.map(p));
    start_ = matrix.map(other.start_);
    current_ = matrix.map(other.current_);
  }

  Point current() const { return current_; }
  bool empty() const { return steps.empty(); }
  void clear() {
    steps.clear();
    points.clear();
  }

  std::vector<Step> steps;
  std::vector<Point> points; /* one for a move or a line, three for a curve */

 private:
  void add(Step step, std::initializer_list<Point> to) {
    steps.push_back(step);
    for (Point p : to) points.push_back(current_ = p);
  }
  Point start_, current_;
};

/* Returns the bounding box of the path's points, mapped by `matrix`. */
inline Rect boxOf(const Path& path, const Matrix& matrix) {
  return boxOf(path.points, [&](Point p) { return matrix.map(p); });
}

}  // namespace tovk::graphics
