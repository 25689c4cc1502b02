/*
 * Transforms and compares points, rectangles and quadrilaterals in 16.16 coordinates. A point goes
 * through a matrix as h' = a*h + c*v + h and v' = b*h + d*v + v, and the matrix functions that
 * multiply build on turn and apply for this. In a normalized rectangle top is not below bottom; a
 * quadrilateral made from it has p0 and p1 at the top left and right, p2 and p3 at the bottom left
 * and right. The overlap tests for quadrilaterals all rest on BXFixedSegmentsIntersect. The
 * functions outside the namespace accept null pointers, those inside do not.
 */
#include "support/geometry/fixed_geometry.h"

#include <algorithm>
#include <initializer_list>

namespace tovk {
namespace {

/* Transforms a vector by the matrix, without the translation. */
BXFixedPoint turn(const BXFixedMatrix& m, BXFixed x, BXFixed y) {
  return {fixedAdd(BXFixedMulFast(m.a, x), BXFixedMulFast(m.c, y)),
          fixedAdd(BXFixedMulFast(m.b, x), BXFixedMulFast(m.d, y))};
}

// The sums wrap around on overflow, as those in turn do, and do not saturate.
BXFixedPoint apply(const BXFixedMatrix& m, BXFixed x, BXFixed y) {
  BXFixedPoint p = turn(m, x, y);
  return {fixedAdd(p.h, m.h), fixedAdd(p.v, m.v)};
}

// Refers to corners of the caller's quadrilateral, so it must not outlive that.
struct Edge {
  const BXFixedPoint& from;
  const BXFixedPoint& to;
};

}  // namespace

/* ---- Matrices ---- */

void BXFixedMatrixSet(BXFixedMatrix* matrix, BXFixed a, BXFixed b, BXFixed c, BXFixed d, BXFixed h,
                      BXFixed v) {
  *matrix = {a, b, c, d, h, v};
}

void BXFixedMatrixSetIdentity(BXFixedMatrix* matrix) { *matrix = fixedIdentity; }

bool BXFixedMatrixEqual(const BXFixedMatrix* m, const BXFixedMatrix* n) {
  return m->a == n->a && m->b == n->b && m->c == n->c && m->d == n->d && m->h == n->h && m->v == n->v;
}

bool BXFixedMatrixIsIdentity(const BXFixedMatrix* matrix) {
  return BXFixedMatrixEqual(matrix, &fixedIdentity);
}

void BXFixedMatrixDTransform(BXFixedPoint* result, const BXFixedMatrix* matrix, const BXFixedPoint* vector) {
  *result = turn(*matrix, vector->h, vector->v);
}

// Moves before the matrix applies, so the distance is itself transformed: with a scale of 2, a dx
// of 10 adds 20 to h.
void BXFixedMatrixPreTranslate(BXFixedMatrix* matrix, BXFixed dx, BXFixed dy) {
  BXFixedPoint origin = apply(*matrix, dx, dy);
  matrix->h = origin.h;
  matrix->v = origin.v;
}

// Moves after the matrix applies, so the distance is added as it is.
void BXFixedMatrixTranslate(BXFixedMatrix* matrix, BXFixed dx, BXFixed dy) {
  matrix->h = fixedAdd(matrix->h, dx);
  matrix->v = fixedAdd(matrix->v, dy);
}

// Scales after the matrix applies. a, c and h feed the horizontal result and take sx; b, d and v
// feed the vertical one and take sy.
void BXFixedMatrixPostScale(BXFixedMatrix* matrix, BXFixed sx, BXFixed sy) {
  for (BXFixed* x : {&matrix->a, &matrix->c, &matrix->h}) *x = BXFixedMulFast(*x, sx);
  for (BXFixed* y : {&matrix->b, &matrix->d, &matrix->v}) *y = BXFixedMulFast(*y, sy);
}

/* ---- Rectangles ---- */

void BXFixedRectSet(BXFixedRect* rect, BXFixed left, BXFixed top, BXFixed right, BXFixed bottom) {
  *rect = {left, top, right, bottom};
}

bool BXFixedRectEqual(const BXFixedRect* a, const BXFixedRect* b) {
  return a->left == b->left && a->top == b->top && a->right == b->right && a->bottom == b->bottom;
}

// Positive amounts move the edges inwards, negative ones outwards. Nothing stops opposite edges
// from passing each other, which leaves a rectangle that BXFixedRectIsEmpty reports as empty.
void BXFixedRectInset(BXFixedRect* rect, BXFixed dx, BXFixed dy) {
  *rect = {fixedAdd(rect->left, dx), fixedSub(rect->top, dy), fixedSub(rect->right, dx),
           fixedAdd(rect->bottom, dy)};
}

void BXFixedRectOffset(BXFixedRect* rect, BXFixed dx, BXFixed dy) {
  *rect = {fixedAdd(rect->left, dx), fixedAdd(rect->top, dy), fixedAdd(rect->right, dx),
           fixedAdd(rect->bottom, dy)};
}

// Empty rectangles get no special treatment: one with zeros in all fields pulls the result to the
// origin. To start a union from nothing, left and bottom must be fixedMax, right and top fixedMin.
void BXFixedRectUnion(BXFixedRect* result, const BXFixedRect* a, const BXFixedRect* b) {
  *result = {std::min(a->left, b->left), std::max(a->top, b->top), std::max(a->right, b->right),
             std::min(a->bottom, b->bottom)};
}

// Treats the point as a rectangle of zero size, which works because BXFixedRectUnion does not skip
// empty operands.
void BXFixedRectAddPoint(BXFixedRect* result, const BXFixedPoint* point, const BXFixedRect* rect) {
  BXFixedRect only = {point->h, point->v, point->h, point->v};
  BXFixedRectUnion(result, rect, &only);
}

void BXFixedRectNormalize(BXFixedRect* rect) { BXFixedRectNormalizeCopy(rect, rect); }

void BXFixedRectNormalizeCopy(BXFixedRect* result, const BXFixedRect* rect) {
  // Given a braced list, std::minmax returns values and not references, so `result` and `rect` may
  // be the same record.
  auto [left, right] = std::minmax({rect->left, rect->right});
  auto [bottom, top] = std::minmax({rect->bottom, rect->top});
  *result = {left, top, right, bottom};
}

// Edges in the wrong order count as empty too, which BXFixedRectIntersect relies on.
bool BXFixedRectIsEmpty(const BXFixedRect* rect) {
  return rect->left >= rect->right || rect->bottom >= rect->top;
}

// The result is written even when it is empty, and its edges may then be reversed: 0 to 10 with 20
// to 30 gives left 20 and right 10. Rectangles that only touch yield false here, but true from
// BXFixedRectOverlap.
bool BXFixedRectIntersect(BXFixedRect* result, const BXFixedRect* a, const BXFixedRect* b) {
  *result = {std::max(a->left, b->left), std::min(a->top, b->top), std::min(a->right, b->right),
             std::max(a->bottom, b->bottom)};
  return !BXFixedRectIsEmpty(result);
}

bool BXFixedRectOverlap(const BXFixedRect* a, const BXFixedRect* b) {
  return a->left <= b->right && b->left <= a->right && a->bottom <= b->top && b->bottom <= a->top;
}

// Points on any of the four edges count as inside.
bool BXFixedPointInRect(BXFixed h, BXFixed v, const BXFixedRect* rect) {
  return rect->left <= h && h <= rect->right && rect->bottom <= v && v <= rect->top;
}

// The inner rectangle comes first. Equal rectangles contain each other.
bool BXFixedRectContains(const BXFixedRect* inner, const BXFixedRect* outer) {
  return outer->left <= inner->left && inner->right <= outer->right && outer->bottom <= inner->bottom &&
         inner->top <= outer->top;
}

// A single shared edge is enough to make this false.
bool BXFixedRectContainsStrictly(const BXFixedRect* inner, const BXFixedRect* outer) {
  return outer->left < inner->left && inner->right < outer->right && outer->bottom < inner->bottom &&
         inner->top < outer->top;
}

/* ---- Quadrilaterals ---- */

void BXFixedRectToQuad(const BXFixedRect* rect, BXFixedQuad* result) {
  *result = {{rect->left, rect->top},
             {rect->right, rect->top},
             {rect->left, rect->bottom},
             {rect->right, rect->bottom}};
}

// The four new corners are complete before the assignment, so a quadrilateral can be transformed
// in place, as BXFixedMatrixTransformRect does.
void BXFixedQuadTransform(BXFixedQuad* result, const BXFixedMatrix* matrix, const BXFixedQuad* quad) {
  auto transformed = [&](BXFixedPoint p) { return apply(*matrix, p.h, p.v); };
  *result = {transformed(quad->p0), transformed(quad->p1), transformed(quad->p2), transformed(quad->p3)};
}

void BXFixedQuadCenter(const BXFixedQuad* quad, BXFixedPoint* result) {
  // Sums in float because the sum may not fit 16.16: four coordinates of 20000 add up to 80000.
  auto mean = [](BXFixed a, BXFixed b, BXFixed c, BXFixed d) {
    return FloatToBXFixed((BXFixedToFloat(a) + BXFixedToFloat(b) + BXFixedToFloat(c) + BXFixedToFloat(d)) *
                          0.25f);
  };
  *result = {mean(quad->p0.h, quad->p1.h, quad->p2.h, quad->p3.h),
             mean(quad->p0.v, quad->p1.v, quad->p2.v, quad->p3.v)};
}

// Solves for the crossing with integer cross products. `result` is written only when 1 is
// returned. For (0,0)-(10,0) and (4,-5)-(4,5), f is 100, d is 40 and e is 50, so the crossing lies
// 0.4 along the first segment, at (4,0).
int BXFixedSegmentsIntersect(const BXFixedPoint* p1, const BXFixedPoint* p2, const BXFixedPoint* p3,
                             const BXFixedPoint* p4, BXFixedPoint* result) {
  // 64 bits are needed: differences reach 2^16, their products 2^32, and `place` multiplies by a
  // length once more.
  struct Point {
    int64_t x, y;
  };
  // Rounds halves upwards: 2.5 becomes 3 and -2.5 becomes -2. Widening first keeps the addition
  // from overflowing near fixedMax.
  auto whole = [](const BXFixedPoint* p) {
    return Point{(int64_t{p->h} + 0x8000) >> 16, (int64_t{p->v} + 0x8000) >> 16};
  };
  Point a1 = whole(p1), a2 = whole(p2), b1 = whole(p3), b2 = whole(p4);
  auto apart = [](int64_t s1, int64_t s2, int64_t t1, int64_t t2) {
    return std::max(s1, s2) < std::min(t1, t2) || std::max(t1, t2) < std::min(s1, s2);
  };
  // Besides being a quick way out, this is what separates segments on one line: the products below
  // are all zero for them whether they touch or not.
  if (apart(a1.x, a2.x, b1.x, b2.x) || apart(a1.y, a2.y, b1.y, b2.y)) return 0;

  /* As fractions of the segments' lengths, the crossing lies at d / f along p1-p2 and at e / f along
   * p3-p4. */
  Point a = {a2.x - a1.x, a2.y - a1.y}, b = {b1.x - b2.x, b1.y - b2.y}, c = {a1.x - b1.x, a1.y - b1.y};
  int64_t f = a.y * b.x - a.x * b.y;
  int64_t d = b.y * c.x - b.x * c.y;
  int64_t e = a.x * c.y - a.y * c.x;
  // Tests that part / f lies between 0 and 1 without dividing; for a negative f the comparisons
  // turn round. When f is 0, any part other than 0 is outside, which rejects parallel lines.
  auto outside = [&](int64_t part) { return f > 0 ? part < 0 || part > f : part > 0 || part < f; };
  if (outside(d) || outside(e)) return 0;
  // Here d and e are 0 as well, so the segments share a line, and their ranges were found to meet
  // above.
  if (f == 0) return 2;

  auto place = [&](int64_t length, int64_t start) {
    int64_t product = d * length;
    // Half the divisor, given the sign of the product, makes the truncating division round to the
    // nearest integer.
    int64_t half = (product < 0) != (f < 0) ? -(f / 2) : f / 2;
    int64_t at = (product + half) / f + start;
    return at < -32767 ? fixedMin : at > 32767 ? fixedMax : static_cast<BXFixed>(at * fixedOne);
  };
  *result = {place(a.x, a1.x), place(a.y, a1.y)};
  return 1;
}

// Touching an edge or lying along it counts as crossing. A segment wholly inside meets no edge and
// gives false.
bool BXFixedSegmentCrossesQuad(const BXFixedPoint* from, const BXFixedPoint* to, const BXFixedQuad* quad) {
  BXFixedPoint ignored;
  // The outline runs p0, p1, p3, p2; p0 to p3 and p1 to p2 would be diagonals.
  for (const Edge& edge :
       {Edge{quad->p2, quad->p0}, {quad->p2, quad->p3}, {quad->p3, quad->p1}, {quad->p0, quad->p1}}) {
    if (BXFixedSegmentsIntersect(from, to, &edge.from, &edge.to, &ignored)) return true;
  }
  return false;
}

/* Counts the edges that a horizontal line through the point crosses to its left and to its right. */
bool BXFixedPointInQuad(const BXFixedPoint* point, const BXFixedQuad* quad) {
  // Puts the ends of the horizontal line well outside the quadrilateral, so that rounding to
  // integers cannot bring them back onto it.
  constexpr BXFixed margin = 10 * fixedOne;
  auto [least, most] = std::minmax({quad->p0.h, quad->p1.h, quad->p2.h, quad->p3.h});
  // A wrapping addition would throw the end to the opposite side when a corner is near the limit
  // of the range.
  BXFixedPoint right = {BXFixedAddClamped(most, margin), point->v};
  BXFixedPoint left = {BXFixedAddClamped(least, -margin), point->v};
  auto between = [](BXFixed value, BXFixed a, BXFixed b) {
    return std::min(a, b) < value && value < std::max(a, b);
  };

  int crossings[2] = {};
  for (const Edge& edge :
       {Edge{quad->p2, quad->p0}, {quad->p2, quad->p3}, {quad->p3, quad->p1}, {quad->p0, quad->p1}}) {
    BXFixedPoint crossing;
    int meeting = BXFixedSegmentsIntersect(&right, &left, &edge.from, &edge.to, &crossing);
    // The comparison serves as the index: 0 counts crossings to the left of the point, 1 those at
    // or to the right of it.
    if (meeting == 1) ++crossings[crossing.h >= point->h];
    // The edge runs along the line itself. The point is on it if it lies between its ends;
    // otherwise the edge is not counted.
    if (meeting == 2 && between(point->h, edge.from.h, edge.to.h)) return true;
  }
  // One odd count is enough because a line through a corner meets two edges there: that side may
  // count 2 while the other counts 1.
  return crossings[0] > 0 && crossings[1] > 0 && (crossings[0] % 2 || crossings[1] % 2);
}

// If no edges cross, the shapes are either apart or one lies within the other, so corners are then
// tested in both directions.
bool BXFixedQuadsOverlap(const BXFixedQuad* a, const BXFixedQuad* b) {
  for (const Edge& edge : {Edge{a->p0, a->p1}, {a->p2, a->p3}, {a->p0, a->p2}, {a->p1, a->p3}}) {
    if (BXFixedSegmentCrossesQuad(&edge.from, &edge.to, b)) return true;
  }
  auto holdsCorner = [](const BXFixedQuad* outer, const BXFixedQuad* inner) {
    return BXFixedPointInQuad(&inner->p0, outer) || BXFixedPointInQuad(&inner->p1, outer) ||
           BXFixedPointInQuad(&inner->p3, outer) || BXFixedPointInQuad(&inner->p2, outer);
  };
  return holdsCorner(b, a) || holdsCorner(a, b);
}

}  // namespace tovk

using namespace tovk;

// A point goes through `second` and then through `first`. With a scale of 2 as `first` and a move
// by 10 as `second`, the combined h is 20: the point 1 becomes 11, then 22.
void BXFixedMatrixConcat(BXFixedMatrix* result, const BXFixedMatrix* first, const BXFixedMatrix* second) {
  if (!result || !first || !second) return;
  BXFixedPoint x = turn(*first, second->a, second->b);
  BXFixedPoint y = turn(*first, second->c, second->d);
  BXFixedPoint origin = apply(*first, second->h, second->v);
  *result = {x.h, x.v, y.h, y.v, origin.h, origin.v};
}

// A matrix without an inverse yields the identity, with no sign of failure to the caller. Entries
// too large for 16.16 saturate.
BXFixedMatrix* BXFixedMatrixInvert(BXFixedMatrix* result, const BXFixedMatrix* matrix) {
  if (!result || !matrix) return result;
  float a = BXFixedToFloat(matrix->a), b = BXFixedToFloat(matrix->b), c = BXFixedToFloat(matrix->c);
  float d = BXFixedToFloat(matrix->d), h = BXFixedToFloat(matrix->h), v = BXFixedToFloat(matrix->v);
  // This is b*c - a*d, the negative of the usual determinant, which is why a2 and d2 below are
  // negated and b2 and c2 are not.
  double determinant = static_cast<double>(b) * c - static_cast<double>(d) * a;
  if (determinant == 0) {
    *result = fixedIdentity;
    return result;
  }
  double k = 1 / determinant;
  float a2 = static_cast<float>(-k * d), b2 = static_cast<float>(k * b), c2 = static_cast<float>(k * c);
  float d2 = static_cast<float>(-k * a);
  // Sends the old translation back through the inverse: a scale of 2 with h = 10 gives a2 = 0.5
  // and h2 = -5.
  double h2 = -(static_cast<double>(c2) * v + static_cast<double>(a2) * h);
  double v2 = -(static_cast<double>(d2) * v + static_cast<double>(b2) * h);
  *result = {FloatToBXFixed(a2), FloatToBXFixed(b2), FloatToBXFixed(c2),
             FloatToBXFixed(d2), FloatToBXFixed(h2), FloatToBXFixed(v2)};
  return result;
}

void BXFixedMatrixTransform(BXFixedPoint* result, const BXFixedMatrix* matrix, const BXFixedPoint* point) {
  if (result && matrix && point) *result = apply(*matrix, point->h, point->v);
}

// Gives the upright box around the transformed corners, which under a rotation is larger than the
// shape itself. The minima and maxima also put the edges in order after a flip.
void BXFixedMatrixTransformRect(BXFixedRect* result, const BXFixedMatrix* matrix, const BXFixedRect* rect) {
  if (!result || !matrix || !rect) return;
  BXFixedQuad quad;
  BXFixedRectToQuad(rect, &quad);
  BXFixedQuadTransform(&quad, matrix, &quad);
  auto [left, right] = std::minmax({quad.p0.h, quad.p1.h, quad.p2.h, quad.p3.h});
  auto [bottom, top] = std::minmax({quad.p0.v, quad.p1.v, quad.p2.v, quad.p3.v});
  *result = {left, top, right, bottom};
}
