/* Points, matrices and rectangles. A matrix maps (x, y) to (ax + cy + e, bx + dy + f). */
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <functional>
#include <initializer_list>
#include <optional>
#include <span>
#include <utility>

namespace tovk::graphics {

struct Point {
  double x = 0, y = 0;
  friend Point operator+(Point p, Point q) { return {p.x + q.x, p.y + q.y}; }
  friend Point operator-(Point p, Point q) { return {p.x - q.x, p.y - q.y}; }
  friend Point operator*(Point p, double k) { return {p.x * k, p.y * k}; }
  friend bool operator==(Point p, Point q) { return p.x == q.x && p.y == q.y; }
};

inline double dot(Point p, Point q) { return p.x * q.x + p.y * q.y; }
inline double cross(Point p, Point q) { return p.x * q.y - p.y * q.x; }
inline double length(Point p) { return std::sqrt(dot(p, p)); }
inline bool isFinite(Point p) { return std::isfinite(p.x + p.y); }

struct Rect {
  double x0 = 0, y0 = 0, x1 = 0, y1 = 0;
  bool empty() const { return !(x0 < x1 && y0 < y1); }
  double width() const { return x1 - x0; }
  double height() const { return y1 - y0; }
  Rect normalized() const { return {std::min(x0, x1), std::min(y0, y1), std::max(x0, x1), std::max(y0, y1)}; }
  friend Rect operator&(Rect r, Rect s) {
    return {std::max(r.x0, s.x0), std::max(r.y0, s.y0), std::min(r.x1, s.x1), std::min(r.y1, s.y1)};
  }
  friend bool operator==(const Rect&, const Rect&) = default;
};

/* Returns the bounding box of the points, to each of which `map` is applied first. All sides are 0 when there
 * are no points. */
template <class Map = std::identity>
Rect boxOf(std::span<const Point> points, Map map = {}) {
  if (points.empty()) return {};
  const Point first = map(points[0]);
  Rect box = {first.x, first.y, first.x, first.y};
  for (const Point& point : points) {
    const Point p = map(point);
    box = {std::min(box.x0, p.x), std::min(box.y0, p.y), std::max(box.x1, p.x), std::max(box.y1, p.y)};
  }
  return box;
}

struct Matrix {
  double a = 1, b = 0, c = 0, d = 1, e = 0, f = 0;

  Point map(Point p) const { return {a * p.x + c * p.y + e, b * p.x + d * p.y + f}; }
  Point mapVector(Point p) const { return {a * p.x + c * p.y, b * p.x + d * p.y}; }
  double determinant() const { return a * d - b * c; }
  /* The mean factor by which lengths are scaled. */
  double scale() const { return std::sqrt(std::fabs(determinant())); }
  bool axisParallel() const { return (b == 0 && c == 0) || (a == 0 && d == 0); }

  std::optional<Matrix> inverse() const {
    const double k = determinant();
    if (!std::isfinite(1 / k) || !std::isfinite(e + f)) return std::nullopt;
    return Matrix{d / k, -b / k, -c / k, a / k, (c * f - d * e) / k, (b * e - a * f) / k};
  }

  /* The bounding box of the transformed rectangle. */
  Rect map(const Rect& r) const {
    const Point corners[] = {map(Point{r.x0, r.y0}), map(Point{r.x1, r.y0}), map(Point{r.x0, r.y1}),
                             map(Point{r.x1, r.y1})};
    return boxOf(corners);
  }
  friend bool operator==(const Matrix&, const Matrix&) = default;
};

/* The product that applies `m` first, then `n`. */
inline Matrix operator*(const Matrix& m, const Matrix& n) {
  return {m.a * n.a + m.b * n.c, m.a * n.b + m.b * n.d,       m.c * n.a + m.d * n.c,
          m.c * n.b + m.d * n.d, m.e * n.a + m.f * n.c + n.e, m.e * n.b + m.f * n.d + n.f};
}

/* A rectangle of pixels, excluding x1 and y1. Pixel (x, y) covers the unit square whose lowest
 * coordinates are (x, y). */
struct IntRect {
  int x0 = 0, y0 = 0, x1 = 0, y1 = 0;
  bool empty() const { return x0 >= x1 || y0 >= y1; }
  int width() const { return x1 - x0; }
  int height() const { return y1 - y0; }
  bool contains(const IntRect& r) const { return x0 <= r.x0 && y0 <= r.y0 && x1 >= r.x1 && y1 >= r.y1; }
  /* The bounding box of both. */
  friend IntRect operator|(const IntRect& r, const IntRect& s) {
    if (r.empty() || s.empty()) return r.empty() ? s : r;
    return {std::min(r.x0, s.x0), std::min(r.y0, s.y0), std::max(r.x1, s.x1), std::max(r.y1, s.y1)};
  }
  friend IntRect operator&(const IntRect& r, const IntRect& s) {
    return {std::max(r.x0, s.x0), std::max(r.y0, s.y0), std::min(r.x1, s.x1), std::min(r.y1, s.y1)};
  }
  friend bool operator==(const IntRect&, const IntRect&) = default;
};

/* Device coordinates stay within this distance of the origin, so that pixel arithmetic fits an int. */
inline constexpr double farAway = 1 << 28;

inline int pixelBelow(double v) {
  return v != v ? 0 : static_cast<int>(std::floor(std::clamp(v, -farAway, farAway)));
}
inline int pixelAbove(double v) {
  return v != v ? 0 : static_cast<int>(std::ceil(std::clamp(v, -farAway, farAway)));
}

/* Rounds a rectangle outward to whole pixels, so that adjacent rectangles leave no gap. Along an axis
 * where the rectangle is at most one pixel wide, the result is the one pixel that holds its center. */
inline IntRect fittedPixels(const Rect& r) {
  auto fit = [](double low, double high) {
    constexpr double roundingError = 0.01;
    const int middle = pixelBelow((low + high) / 2);
    return high - low <= 1 ? std::pair(middle, middle + 1)
                           : std::pair(pixelBelow(low + roundingError), pixelAbove(high - roundingError));
  };
  const auto [x0, x1] = fit(r.x0, r.x1);
  const auto [y0, y1] = fit(r.y0, r.y1);
  return {x0, y0, x1, y1};
}

inline IntRect moved(const IntRect& r, int dx, int dy) {
  return {r.x0 + dx, r.y0 + dy, r.x1 + dx, r.y1 + dy};
}
inline Rect rectOf(const IntRect& r) { return {double(r.x0), double(r.y0), double(r.x1), double(r.y1)}; }

/* All pixels that a rectangle touches. */
inline IntRect pixelsOf(const Rect& r) {
  return {pixelBelow(r.x0), pixelBelow(r.y0), pixelAbove(r.x1), pixelAbove(r.y1)};
}

}  // namespace tovk::graphics
