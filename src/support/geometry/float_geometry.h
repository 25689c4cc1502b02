/* Points, rectangles, quadrilaterals and matrices in single precision, for drawing. A result may be the same
 * record as an operand. A rectangle is empty when its corners are swapped; one of zero width is not. */
#pragma once

#include <cstdint>

#include "tovk/bx.h"

namespace tovk {

/* Corners in the order (x0, y0), (x1, y0), (x1, y1), (x0, y1). */
struct FloatQuad {
  BXRealPoint points[4];
};

inline constexpr FloatMatrix floatIdentity = {1, 0, 0, 1, 0, 0};
inline constexpr FloatRect floatRectInfinite = {-1e30f, -1e30f, 1e30f, 1e30f};
inline constexpr FloatRect floatRectInfiniteEmpty = {1e30f, 1e30f, -1e30f, -1e30f};

constexpr float FloatMin(float x, float y) { return x <= y ? x : y; }
constexpr float FloatMax(float x, float y) { return x <= y ? y : x; }
constexpr float FloatAbs(float x) { return x < 0 ? -x : x; }

constexpr bool FloatRectIsEmpty(const FloatRect* r) { return r->x0 > r->x1 || r->y0 > r->y1; }
constexpr bool FloatRectIsNonEmpty(const FloatRect* r) { return r->x1 > r->x0 && r->y1 > r->y0; }
constexpr BXRealPoint FloatRectCornerLL(const FloatRect* r) { return {r->x0, r->y0}; }
constexpr BXRealPoint FloatRectCornerLR(const FloatRect* r) { return {r->x1, r->y0}; }
constexpr BXRealPoint FloatRectCornerUL(const FloatRect* r) { return {r->x0, r->y1}; }
constexpr BXRealPoint FloatRectCornerUR(const FloatRect* r) { return {r->x1, r->y1}; }
constexpr float FloatRectWidth(const FloatRect* r) { return FloatAbs(r->x1 - r->x0); }
constexpr float FloatRectHeight(const FloatRect* r) { return FloatAbs(r->y1 - r->y0); }

void FloatRectAddPointInPlace(FloatRect* rect, const BXRealPoint* point);
void FloatRectAddPoint(FloatRect* result, const FloatRect* rect, const BXRealPoint* point);
void FloatRectNormalize(FloatRect* result, const FloatRect* rect);
void FloatRectFromPoints(FloatRect* result, float x0, float y0, float x1, float y1);
void FloatQuadBounds(FloatRect* result, const FloatQuad* quad);
void BXFixedRectToFloatRect(FloatRect* result, const BXFixedRect* rect);
void FloatRectToBXFixedRect(BXFixedRect* result, const FloatRect* rect);

bool FloatMatrixIsEqual(const FloatMatrix* m1, const FloatMatrix* m2);
bool FloatMatrixIsInvertible(const FloatMatrix* matrix); /* not singular, and the inverse fits floats */
/* The matrix that applies `first`, then `second`. BXFixedMatrixConcat applies its operands in the opposite
 * order. */
void FloatMatrixConcat(FloatMatrix* result, const FloatMatrix* first, const FloatMatrix* second);
void FloatMatrixPreTranslate(FloatMatrix* result, const FloatMatrix* matrix, float tx, float ty);
void FloatMatrixPostTranslate(FloatMatrix* result, const FloatMatrix* matrix, float tx, float ty);
void FloatMatrixPostScale(FloatMatrix* result, const FloatMatrix* matrix, float sx, float sy);
void FloatMatrixRotate(FloatMatrix* result, const FloatMatrix* matrix, double degrees);
void FloatMatrixToBXFixedMatrix(BXFixedMatrix* result, const FloatMatrix* matrix);

/* "InvTransform" applies the inverse of the matrix, and "DTransform" leaves out its translation. */
BXRealPoint FloatMatrixTransformPoint(BXRealPoint point, const FloatMatrix* matrix);
BXRealPoint FloatMatrixInvTransformPoint(BXRealPoint point, const FloatMatrix* matrix);
/* The bounds of the transformed corners; an empty rectangle stays as it is. */
void FloatMatrixTransformRect(FloatRect* result, const FloatRect* rect, const FloatMatrix* matrix);

/* ---- The rest of the family. Nothing in the library calls these. ---- */

float FloatHypot(float x, float y);
float FloatPointDistance(const BXRealPoint* p, const BXRealPoint* q);
void FloatRectOutset(FloatRect* rect, float dx, float dy);
void FloatRectOutsetCopy(FloatRect* result, const FloatRect* rect, float dx, float dy);
void FloatRectIntersectInPlace(FloatRect* rect, const FloatRect* other); /* no test for empty operands */
void FloatRectIntersect(FloatRect* result, const FloatRect* a, const FloatRect* b);
void FloatRectUnion(FloatRect* result, const FloatRect* a, const FloatRect* b);
bool FloatRectsDisjoint(const FloatRect* a, const FloatRect* b);     /* false for rectangles that touch */
void FloatRectIntegralize(FloatRect* result, const FloatRect* rect); /* rounds outwards to integers */
struct IntRect {
  int32_t x0, y0, x1, y1;
};
/* Adds 0.5 and cuts off the fraction, so that 1.7 becomes 2, but -1.7 becomes -1. */
void FloatRectRoundToInt(IntRect* result, const FloatRect* rect);
void FloatMatrixSet(FloatMatrix* matrix, float a, float b, float c, float d, float e, float f);
bool FloatMatrixIsSingular(const FloatMatrix* matrix);
/* Both store the inverse, or the identity when there is none. They differ in the order of their arguments. */
void FloatMatrixInvert(FloatMatrix* result, const FloatMatrix* matrix);
void FloatMatrixInverse(const FloatMatrix* matrix, FloatMatrix* result);
void FloatMatrixScale(FloatMatrix* result, const FloatMatrix* matrix, float sx, float sy);
void FloatMatrixScaleRotateAbout(FloatMatrix* result, float x, float y, float scale, double degrees);
void BXFixedMatrixToFloatMatrix(FloatMatrix* result, const BXFixedMatrix* matrix);
BXRealPoint FloatMatrixDTransformPoint(BXRealPoint vector, const FloatMatrix* matrix);
void FloatQuadTransform(FloatQuad* result, const FloatQuad* quad, const FloatMatrix* matrix);
void FloatMatrixDTransformRect(FloatRect* result, const FloatRect* rect, const FloatMatrix* matrix);
/* Like FloatMatrixTransformRect, with the inverse of `matrix`. */
void FloatMatrixTransformRectAlt(FloatRect* result, const FloatRect* rect, const FloatMatrix* matrix);

}  // namespace tovk
