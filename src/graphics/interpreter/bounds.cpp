/*
 * Converts rectangles and matrices field by field between the fixed-point records and the
 * floating-point geometry types. Corners are neither sorted nor checked, so an inverted box is
 * passed on as it is.
 */
#include "graphics/interpreter/bounds.h"

#include "support/geometry/fixed.h"

namespace tovk {

graphics::Rect toRect(const BXFixedRect& r) {
  return {BXFixedToDouble(r.left), BXFixedToDouble(r.bottom), BXFixedToDouble(r.right),
          BXFixedToDouble(r.top)};
}

// The translation, `h` and `v` in the record, becomes `e` and `f`; toFixedMatrix relies on the
// same order.
graphics::Matrix toMatrix(const BXFixedMatrix& m) {
  return {BXFixedToDouble(m.a), BXFixedToDouble(m.b), BXFixedToDouble(m.c),
          BXFixedToDouble(m.d), BXFixedToDouble(m.h), BXFixedToDouble(m.v)};
}

BXFixedRect toFixedRect(const graphics::Rect& rect) {
  BXFixedRect fixed;
  fixed.left = BXFloatToFixed(rect.x0);
  fixed.bottom = BXFloatToFixed(rect.y0);
  fixed.right = BXFloatToFixed(rect.x1);
  fixed.top = BXFloatToFixed(rect.y1);
  return fixed;
}

BXFixedMatrix toFixedMatrix(const graphics::Matrix& m) {
  return {BXFloatToFixed(m.a), BXFloatToFixed(m.b), BXFloatToFixed(m.c),
          BXFloatToFixed(m.d), BXFloatToFixed(m.e), BXFloatToFixed(m.f)};
}

}  // namespace tovk
