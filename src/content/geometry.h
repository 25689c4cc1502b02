/* The geometry of page content. The library computes in doubles; clients get 16.16 fixed-point numbers,
 * clamped to their range. */
#pragma once

#include "graphics/interpreter/bounds.h"
#include "support/geometry/fixed_geometry.h"

namespace tovk {

using PDEDoublePoint = graphics::Point;
using PDEDoubleRect = graphics::Rect;
using PDEDoubleMatrix = graphics::Matrix; /* `m * n` applies m first */

inline constexpr PDEDoubleMatrix identityMatrix = {};
inline constexpr PDEDoubleRect unitSquare = {0, 0, 1, 1};

/* An inverted box, so that its union with any box is that box. */
inline constexpr BXFixedRect emptyBox = {fixedMax, fixedMin, fixedMin, fixedMax};
inline constexpr BXFixedRect boundlessBox = {fixedMin, fixedMax, fixedMax, fixedMin};

inline bool isInsideOut(const BXFixedRect& box) { return box.left > box.right || box.bottom > box.top; }

inline BXFixedRect unite(const BXFixedRect& a, const BXFixedRect& b) {
  return {std::min(a.left, b.left), std::max(a.top, b.top), std::max(a.right, b.right),
          std::min(a.bottom, b.bottom)};
}

inline BXFixedRect intersect(const BXFixedRect& a, const BXFixedRect& b) {
  const BXFixedRect common = {std::max(a.left, b.left), std::min(a.top, b.top), std::min(a.right, b.right),
                              std::max(a.bottom, b.bottom)};
  return isInsideOut(common) ? emptyBox : common;
}

inline BXFixedPoint PDEPointToFixed(PDEDoublePoint p) { return {BXFloatToFixed(p.x), BXFloatToFixed(p.y)}; }

inline BXFixedMatrix PDEMatrixToFixed(const PDEDoubleMatrix& m) { return toFixedMatrix(m); }
inline PDEDoubleMatrix PDEMatrixFromFixed(const BXFixedMatrix& m) { return toMatrix(m); }

/* Returns the matrix that a client sets in place of `present`. Clients see a matrix in 16.16, so a number
 * that they have not changed keeps its exact value: 0.001 would otherwise become 66/65536. */
inline PDEDoubleMatrix PDEMatrixFromFixed(const BXFixedMatrix& given, const PDEDoubleMatrix& present) {
  const BXFixedMatrix seen = PDEMatrixToFixed(present);
  const auto choose = [](BXFixed number, BXFixed before, double exact) {
    return number == before ? exact : BXFixedToDouble(number);
  };
  return {choose(given.a, seen.a, present.a), choose(given.b, seen.b, present.b),
          choose(given.c, seen.c, present.c), choose(given.d, seen.d, present.d),
          choose(given.h, seen.h, present.e), choose(given.v, seen.v, present.f)};
}

/* Returns `m` preceded by a translation by `offset`. */
inline PDEDoubleMatrix PDEMatrixTranslate(const PDEDoubleMatrix& m, PDEDoublePoint offset) {
  const PDEDoublePoint origin = m.map(offset);
  return {m.a, m.b, m.c, m.d, origin.x, origin.y};
}

inline bool PDEMatrixEqualLinear(const PDEDoubleMatrix& m, const PDEDoubleMatrix& n) {
  return m.a == n.a && m.b == n.b && m.c == n.c && m.d == n.d;
}

/* Estimates the largest scale factor of the matrix in any direction. */
inline double enlargement(const PDEDoubleMatrix& m) {
  return std::max({std::fabs(m.a), std::fabs(m.b), std::fabs(m.c), std::fabs(m.d)});
}

}  // namespace tovk
