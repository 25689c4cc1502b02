/* Bounding boxes of marks. A box of zero width or height is not empty here: it bounds a line. */
#pragma once

#include "platform/graphics/geometry.h"
#include "tovk/bx.h"

namespace tovk {

inline constexpr graphics::Rect unboundedRect = {-1e30, -1e30, 1e30, 1e30};
inline constexpr graphics::Rect noBounds = {1e30, 1e30, -1e30, -1e30};

/* Whether the box contains no point at all, as noBounds and the intersection of disjoint boxes do. */
inline bool holdsNothing(const graphics::Rect& box) { return !(box.x0 <= box.x1 && box.y0 <= box.y1); }
inline bool isUnbounded(const graphics::Rect& box) { return box.width() >= 1e29 || box.height() >= 1e29; }

inline graphics::Rect unite(const graphics::Rect& a, const graphics::Rect& b) {
  return {std::min(a.x0, b.x0), std::min(a.y0, b.y0), std::max(a.x1, b.x1), std::max(a.y1, b.y1)};
}
inline graphics::Rect outset(const graphics::Rect& box, double margin) {
  return {box.x0 - margin, box.y0 - margin, box.x1 + margin, box.y1 + margin};
}
inline graphics::Rect roundOutward(const graphics::Rect& box) {
  return {std::floor(box.x0), std::floor(box.y0), std::ceil(box.x1), std::ceil(box.y1)};
}
inline bool IPRectContains(const graphics::Rect& outer, const graphics::Rect& inner) {
  return inner.x0 >= outer.x0 && inner.x1 <= outer.x1 && inner.y0 >= outer.y0 && inner.y1 <= outer.y1;
}

/* As Matrix::map, but noBounds and unboundedRect are returned unchanged. */
inline graphics::Rect mapBounds(const graphics::Rect& box, const graphics::Matrix& matrix) {
  return holdsNothing(box) || box == unboundedRect ? box : matrix.map(box);
}
/* Maps `box` by the inverse of `matrix`; returns noBounds for a singular matrix. */
inline graphics::Rect unmapBounds(const graphics::Rect& box, const graphics::Matrix& matrix) {
  const auto inverse = matrix.inverse();
  return inverse ? mapBounds(box, *inverse) : noBounds;
}

/* ---- To and from the records of the interface ---- */

inline graphics::Rect toRect(const FloatRect& r) { return {r.x0, r.y0, r.x1, r.y1}; }
inline graphics::Matrix toMatrix(const FloatMatrix& m) { return {m.a, m.b, m.c, m.d, m.e, m.f}; }
graphics::Rect toRect(const BXFixedRect& rect);
graphics::Matrix toMatrix(const BXFixedMatrix& matrix);
BXFixedRect toFixedRect(const graphics::Rect& rect);
BXFixedMatrix toFixedMatrix(const graphics::Matrix& matrix);

}  // namespace tovk
