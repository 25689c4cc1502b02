/* Points, rectangles, quadrilaterals and matrices in fixed point. A result may be the same record as an
 * operand. The exported matrix functions are declared in tovk/bx/geometry.h. */
#pragma once

#include "support/geometry/fixed.h"

namespace tovk {

inline constexpr BXFixedMatrix fixedIdentity = {fixedOne, 0, 0, fixedOne, 0, 0};

void BXFixedMatrixPreTranslate(BXFixedMatrix* matrix, BXFixed dx, BXFixed dy);
void BXFixedMatrixTranslate(BXFixedMatrix* matrix, BXFixed dx, BXFixed dy);
void BXFixedMatrixPostScale(BXFixedMatrix* matrix, BXFixed sx, BXFixed sy);

void BXFixedRectUnion(BXFixedRect* result, const BXFixedRect* a, const BXFixedRect* b);
void BXFixedRectNormalize(BXFixedRect* rect);
void BXFixedRectNormalizeCopy(BXFixedRect* result, const BXFixedRect* rect);
bool BXFixedRectIsEmpty(const BXFixedRect* rect); /* true for zero width or height too */
/* Rectangles whose edges only touch count as overlapping. */
bool BXFixedRectOverlap(const BXFixedRect* a, const BXFixedRect* b);
bool BXFixedPointInRect(BXFixed h, BXFixed v, const BXFixedRect* rect);
bool BXFixedRectContains(const BXFixedRect* inner, const BXFixedRect* outer);
bool BXFixedRectContainsStrictly(const BXFixedRect* inner, const BXFixedRect* outer);

void BXFixedRectToQuad(const BXFixedRect* rect, BXFixedQuad* result);
void BXFixedQuadTransform(BXFixedQuad* result, const BXFixedMatrix* matrix, const BXFixedQuad* quad);
void BXFixedQuadCenter(const BXFixedQuad* quad, BXFixedPoint* result);
bool BXFixedQuadsOverlap(const BXFixedQuad* a, const BXFixedQuad* b);
bool BXFixedPointInQuad(const BXFixedPoint* point, const BXFixedQuad* quad);
bool BXFixedSegmentCrossesQuad(const BXFixedPoint* from, const BXFixedPoint* to, const BXFixedQuad* quad);

/* Intersects the segments p1-p2 and p3-p4, with coordinates rounded to integers. Returns 0 if they are
 * apart, 1 if they cross at `result`, 2 if they lie on one line and touch. */
int BXFixedSegmentsIntersect(const BXFixedPoint* p1, const BXFixedPoint* p2, const BXFixedPoint* p3,
                             const BXFixedPoint* p4, BXFixedPoint* result);

/* ---- The rest of the family. Nothing in the library calls these. ---- */

void BXFixedMatrixSet(BXFixedMatrix* matrix, BXFixed a, BXFixed b, BXFixed c, BXFixed d, BXFixed h,
                      BXFixed v);
void BXFixedMatrixSetIdentity(BXFixedMatrix* matrix);
bool BXFixedMatrixEqual(const BXFixedMatrix* a, const BXFixedMatrix* b);
bool BXFixedMatrixIsIdentity(const BXFixedMatrix* matrix);
/* Transforms a vector: the translation of the matrix is not applied. */
void BXFixedMatrixDTransform(BXFixedPoint* result, const BXFixedMatrix* matrix, const BXFixedPoint* vector);
void BXFixedRectSet(BXFixedRect* rect, BXFixed left, BXFixed top, BXFixed right, BXFixed bottom);
bool BXFixedRectEqual(const BXFixedRect* a, const BXFixedRect* b);
void BXFixedRectInset(BXFixedRect* rect, BXFixed dx, BXFixed dy);
void BXFixedRectOffset(BXFixedRect* rect, BXFixed dx, BXFixed dy);
void BXFixedRectAddPoint(BXFixedRect* result, const BXFixedPoint* point, const BXFixedRect* rect);
/* Stores the intersection, and returns false if it is empty. */
bool BXFixedRectIntersect(BXFixedRect* result, const BXFixedRect* a, const BXFixedRect* b);

}  // namespace tovk
