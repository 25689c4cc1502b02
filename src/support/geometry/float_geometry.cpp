/*
 * Works on rectangles, quadrilaterals and matrices in single precision, and converts them to and
 * from the 16.16 records. A point goes through a matrix as x' = a*x + c*y + e and y' = b*x + d*y +
 * f. Matrix products, inverses and point transforms compute in double and narrow to float at the
 * end, so rounding errors do not build up within one call. Rectangles are transformed by their
 * corners: transformRect sends these through a point function and takes the bounds. Unlike the
 * fixed-point functions, union and intersection here treat empty rectangles separately.
 */
#include "support/geometry/float_geometry.h"

#include <cmath>
#include <limits>

#include "support/checked.h"
#include "support/geometry/fixed.h"

namespace tovk {
namespace {

// The explicit cast is required, since a braced list does not accept a double for a float field.
float single(double value) { return static_cast<float>(value); }

bool isIdentity(const FloatMatrix* matrix) { return FloatMatrixIsEqual(matrix, &floatIdentity); }

bool isEqual(const FloatRect* a, const FloatRect* b) {
  return a->x0 == b->x0 && a->y0 == b->y0 && a->x1 == b->x1 && a->y1 == b->y1;
}

template <class Transform>
void transformRect(FloatRect* result, const FloatRect* rect, const FloatMatrix* matrix, Transform transform) {
  // The bounds taken below put edges in order, so an empty rectangle with reversed edges would not
  // survive the transform; it is copied unchanged instead.
  if (FloatRectIsEmpty(rect) || isIdentity(matrix)) {
    *result = *rect;
    return;
  }
  // The corners are copied before `result` is written, so `result` and `rect` may be the same.
  FloatQuad corners = {
      {FloatRectCornerLL(rect), FloatRectCornerLR(rect), FloatRectCornerUR(rect), FloatRectCornerUL(rect)}};
  for (BXRealPoint& corner : corners.points) corner = transform(corner, matrix);
  FloatQuadBounds(result, &corners);
}

}  // namespace

float FloatHypot(float x, float y) { return single(std::hypot(double{x}, double{y})); }

// Subtracts in double, so the differences are not rounded to float before they are squared.
float FloatPointDistance(const BXRealPoint* p, const BXRealPoint* q) {
  return single(std::hypot(double{p->x} - q->x, double{p->y} - q->y));
}

/* ---- Rectangles ---- */

void FloatRectOutset(FloatRect* rect, float dx, float dy) { FloatRectOutsetCopy(rect, rect, dx, dy); }

// Negative amounts shrink the rectangle, and may push its edges past each other.
void FloatRectOutsetCopy(FloatRect* result, const FloatRect* rect, float dx, float dy) {
  *result = {rect->x0 - dx, rect->y0 - dy, rect->x1 + dx, rect->y1 + dy};
}

void FloatRectAddPointInPlace(FloatRect* rect, const BXRealPoint* point) {
  FloatRectAddPoint(rect, rect, point);
}

// Makes no exception for an empty rectangle: adding (5,5) to one with zeros in all fields gives 0
// to 5, not a single point.
void FloatRectAddPoint(FloatRect* result, const FloatRect* rect, const BXRealPoint* point) {
  *result = {FloatMin(rect->x0, point->x), FloatMin(rect->y0, point->y), FloatMax(rect->x1, point->x),
             FloatMax(rect->y1, point->y)};
}

// Rectangles that are apart leave reversed edges: 0 to 10 with 20 to 30 gives x0 = 20 and x1 = 10.
void FloatRectIntersectInPlace(FloatRect* rect, const FloatRect* other) {
  *rect = {FloatMax(rect->x0, other->x0), FloatMax(rect->y0, other->y0), FloatMin(rect->x1, other->x1),
           FloatMin(rect->y1, other->y1)};
}

// If an operand is empty, that operand itself is the result, with `a` taking precedence.
void FloatRectIntersect(FloatRect* result, const FloatRect* a, const FloatRect* b) {
  if (FloatRectIsEmpty(a) || FloatRectIsEmpty(b)) {
    *result = FloatRectIsEmpty(a) ? *a : *b;
    return;
  }
  // Works on a copy, because writing `a` to `result` first would destroy `b` when the two are the
  // same record.
  FloatRect both = *a;
  FloatRectIntersectInPlace(&both, b);
  *result = both;
}

// An empty operand adds nothing, so a union can start from an empty rectangle wherever it lies. If
// both are empty, the result is `b`.
void FloatRectUnion(FloatRect* result, const FloatRect* a, const FloatRect* b) {
  if (FloatRectIsEmpty(a) || FloatRectIsEmpty(b)) {
    *result = FloatRectIsEmpty(a) ? *b : *a;
    return;
  }
  *result = {FloatMin(a->x0, b->x0), FloatMin(a->y0, b->y0), FloatMax(a->x1, b->x1), FloatMax(a->y1, b->y1)};
}

// Rectangles that share just an edge are not disjoint. An empty one is disjoint from everything,
// itself included.
bool FloatRectsDisjoint(const FloatRect* a, const FloatRect* b) {
  return FloatRectIsEmpty(a) || FloatRectIsEmpty(b) || a->x0 > b->x1 || a->x1 < b->x0 || a->y0 > b->y1 ||
         a->y1 < b->y0;
}

void FloatRectNormalize(FloatRect* result, const FloatRect* rect) {
  FloatRectFromPoints(result, rect->x0, rect->y0, rect->x1, rect->y1);
}

void FloatRectFromPoints(FloatRect* result, float x0, float y0, float x1, float y1) {
  *result = {FloatMin(x0, x1), FloatMin(y0, y1), FloatMax(x0, x1), FloatMax(y0, y1)};
}

// Rounds outwards, so the result covers the original: 1.2 to 3.1 becomes 1 to 4.
void FloatRectIntegralize(FloatRect* result, const FloatRect* rect) {
  *result = {std::floor(rect->x0), std::floor(rect->y0), std::ceil(rect->x1), std::ceil(rect->y1)};
}

void FloatRectRoundToInt(IntRect* result, const FloatRect* rect) {
  auto rounded = [](float value) { return saturate<int32_t>(value + 0.5); };
  *result = {rounded(rect->x0), rounded(rect->y0), rounded(rect->x1), rounded(rect->y1)};
}

void FloatQuadBounds(FloatRect* result, const FloatQuad* quad) {
  const BXRealPoint& first = quad->points[0];
  // Starts at the first corner and not at zero, which would draw the origin into the bounds.
  FloatRect bounds = {first.x, first.y, first.x, first.y};
  for (const BXRealPoint& point : quad->points) FloatRectAddPointInPlace(&bounds, &point);
  *result = bounds;
}

// The lower edge comes first in a FloatRect: bottom becomes y0 and top becomes y1.
void BXFixedRectToFloatRect(FloatRect* result, const BXFixedRect* rect) {
  *result = {BXFixedToFloat(rect->left), BXFixedToFloat(rect->bottom), BXFixedToFloat(rect->right),
             BXFixedToFloat(rect->top)};
}

void FloatRectToBXFixedRect(BXFixedRect* result, const FloatRect* rect) {
  // Turned into the fixed-point extremes in reverse order, the one start value that leaves the
  // other operand of BXFixedRectUnion unchanged.
  if (isEqual(rect, &floatRectInfiniteEmpty)) {
    *result = {fixedMax, fixedMin, fixedMin, fixedMax};
  } else {
    *result = {FloatToBXFixed(rect->x0), FloatToBXFixed(rect->y1), FloatToBXFixed(rect->x1),
               FloatToBXFixed(rect->y0)};
  }
}

/* ---- Matrices ---- */

void FloatMatrixSet(FloatMatrix* matrix, float a, float b, float c, float d, float e, float f) {
  *matrix = {a, b, c, d, e, f};
}

// Compares exactly, with no tolerance. A matrix that contains NaN is not equal even to itself.
bool FloatMatrixIsEqual(const FloatMatrix* m, const FloatMatrix* n) {
  return m->a == n->a && m->b == n->b && m->c == n->c && m->d == n->d && m->e == n->e && m->f == n->f;
}

// The product of two floats is exact in double, so the comparison involves no rounding.
bool FloatMatrixIsSingular(const FloatMatrix* m) { return double{m->a} * m->d == double{m->b} * m->c; }

// Asks whether the inverse fits into floats, which is stricter than a determinant other than zero.
// Scales of 1 and 1e-39 fail: the limit is about 0.34, which the 1 exceeds, and 1 / 1e-39 is
// beyond the largest float.
bool FloatMatrixIsInvertible(const FloatMatrix* m) {
  float determinant = single(std::abs(double{m->a} * m->d - double{m->b} * m->c));
  // Dividing by a determinant of 1 or more cannot enlarge the entries.
  if (determinant >= 1) return true;
  double limit = double{determinant} * std::numeric_limits<float>::max();
  return std::abs(m->a) < limit && std::abs(m->b) < limit && std::abs(m->c) < limit && std::abs(m->d) < limit;
}

// A point goes through `m` and then `n`, so the first operand applies first, the reverse of
// BXFixedMatrixConcat. A move by 10 as `m` and a scale of 2 as `n` give e = 20.
void FloatMatrixConcat(FloatMatrix* result, const FloatMatrix* m, const FloatMatrix* n) {
  double a = m->a, b = m->b, c = m->c, d = m->d, e = m->e, f = m->f;
  *result = {single(a * n->a + b * n->c),        single(a * n->b + b * n->d),
             single(c * n->a + d * n->c),        single(c * n->b + d * n->d),
             single(e * n->a + f * n->c + n->e), single(e * n->b + f * n->d + n->f)};
}

void FloatMatrixInvert(FloatMatrix* result, const FloatMatrix* matrix) { FloatMatrixInverse(matrix, result); }

// Takes its operands in the opposite order to FloatMatrixInvert. A matrix that fails
// FloatMatrixIsInvertible gives the identity, so callers that must tell the difference have to
// test first.
void FloatMatrixInverse(const FloatMatrix* matrix, FloatMatrix* result) {
  if (!FloatMatrixIsInvertible(matrix)) {
    *result = floatIdentity;
    return;
  }
  double a = matrix->a, b = matrix->b, c = matrix->c, d = matrix->d, e = matrix->e, f = matrix->f;
  double k = 1 / (a * d - c * b);
  *result = {single(k * d),
             single(-k * b),
             single(-k * c),
             single(k * a),
             single(k * (c * f - d * e)),
             single(k * (b * e - a * f))};
}

// Moves before the matrix applies: with a scale of 2, a tx of 10 shifts the result by 20.
// FloatMatrixPostTranslate would shift it by 10.
void FloatMatrixPreTranslate(FloatMatrix* result, const FloatMatrix* matrix, float tx, float ty) {
  BXRealPoint origin = FloatMatrixTransformPoint({tx, ty}, matrix);
  *result = {matrix->a, matrix->b, matrix->c, matrix->d, origin.x, origin.y};
}

void FloatMatrixPostTranslate(FloatMatrix* result, const FloatMatrix* matrix, float tx, float ty) {
  *result = {matrix->a, matrix->b, matrix->c, matrix->d, matrix->e + tx, matrix->f + ty};
}

// Scales before the matrix applies, so the translation keeps its value.
void FloatMatrixScale(FloatMatrix* result, const FloatMatrix* matrix, float sx, float sy) {
  *result = {matrix->a * sx, matrix->b * sx, matrix->c * sy, matrix->d * sy, matrix->e, matrix->f};
}

// Scales after the matrix applies, translation included: an e of 10 with an sx of 2 becomes 20.
void FloatMatrixPostScale(FloatMatrix* result, const FloatMatrix* matrix, float sx, float sy) {
  *result = {matrix->a * sx, matrix->b * sy, matrix->c * sx, matrix->d * sy, matrix->e * sx, matrix->f * sy};
}

// Rotates before the matrix applies. From the identity, 90 degrees takes (1,0) to (0,1); the
// cosine of that angle comes out as a tiny number and not as zero, so exact comparisons with 0 can
// fail.
void FloatMatrixRotate(FloatMatrix* result, const FloatMatrix* matrix, double degrees) {
  double a = matrix->a, b = matrix->b, c = matrix->c, d = matrix->d;
  double angle = degrees * 0.017453292519943295;
  double cosine = std::cos(angle), sine = std::sin(angle);
  *result = {single(a * cosine + c * sine),
             single(b * cosine + d * sine),
             single(c * cosine - a * sine),
             single(d * cosine - b * sine),
             matrix->e,
             matrix->f};
}

// Each step applies before those already in the matrix, so a point meets them in reverse: it is
// moved by (-x,-y), rotated, scaled and moved back. That leaves (x,y) where it was, which another
// order of calls would not.
void FloatMatrixScaleRotateAbout(FloatMatrix* result, float x, float y, float scale, double degrees) {
  FloatMatrixPreTranslate(result, &floatIdentity, x, y);
  FloatMatrixScale(result, result, scale, scale);
  FloatMatrixRotate(result, result, degrees);
  FloatMatrixPreTranslate(result, result, -x, -y);
}

void BXFixedMatrixToFloatMatrix(FloatMatrix* result, const BXFixedMatrix* m) {
  *result = {BXFixedToFloat(m->a), BXFixedToFloat(m->b), BXFixedToFloat(m->c),
             BXFixedToFloat(m->d), BXFixedToFloat(m->h), BXFixedToFloat(m->v)};
}

// Entries outside the 16.16 range saturate, and those below half of 1/65536 become 0, so a very
// small scale can turn into a singular matrix.
void FloatMatrixToBXFixedMatrix(BXFixedMatrix* result, const FloatMatrix* m) {
  *result = {FloatToBXFixed(m->a), FloatToBXFixed(m->b), FloatToBXFixed(m->c),
             FloatToBXFixed(m->d), FloatToBXFixed(m->e), FloatToBXFixed(m->f)};
}

/* ---- Points through matrices ---- */

BXRealPoint FloatMatrixTransformPoint(BXRealPoint p, const FloatMatrix* m) {
  return {single(double{m->a} * p.x + double{m->c} * p.y + m->e),
          single(double{m->b} * p.x + double{m->d} * p.y + m->f)};
}

// Leaves out e and f, as suits distances and directions.
BXRealPoint FloatMatrixDTransformPoint(BXRealPoint p, const FloatMatrix* m) {
  return {single(double{m->a} * p.x + double{m->c} * p.y), single(double{m->b} * p.x + double{m->d} * p.y)};
}

// Solves for the original point directly, without the rounding of an inverse stored in floats. The
// matrix must not be singular: a determinant of 0 makes k infinite. With a scale of 2 and e = 10,
// an x of 30 gives back 10.
BXRealPoint FloatMatrixInvTransformPoint(BXRealPoint p, const FloatMatrix* m) {
  double x = double{p.x} - m->e, y = double{p.y} - m->f;
  double k = 1 / (double{m->a} * m->d - double{m->b} * m->c);
  return {single((m->d * x - m->c * y) * k), single((m->a * y - m->b * x) * k)};
}

// Points are passed by value and handled one at a time, so `result` may be `quad`.
void FloatQuadTransform(FloatQuad* result, const FloatQuad* quad, const FloatMatrix* matrix) {
  for (int i = 0; i < 4; ++i) result->points[i] = FloatMatrixTransformPoint(quad->points[i], matrix);
}

void FloatMatrixTransformRect(FloatRect* result, const FloatRect* rect, const FloatMatrix* matrix) {
  transformRect(result, rect, matrix, FloatMatrixTransformPoint);
}

void FloatMatrixDTransformRect(FloatRect* result, const FloatRect* rect, const FloatMatrix* matrix) {
  transformRect(result, rect, matrix, FloatMatrixDTransformPoint);
}

// Maps the rectangle back through the inverse of the matrix, and so has the same precondition as
// FloatMatrixInvTransformPoint.
void FloatMatrixTransformRectAlt(FloatRect* result, const FloatRect* rect, const FloatMatrix* matrix) {
  transformRect(result, rect, matrix, FloatMatrixInvTransformPoint);
}

}  // namespace tovk
