/* Fixed-point numbers, points, rectangles and matrices. These functions never raise. Given a NULL pointer,
 * the matrix functions do nothing. */
#ifndef TOVK_BX_GEOMETRY_H
#define TOVK_BX_GEOMETRY_H

#include "tovk/bx/types.h"

/* `h` is the x coordinate, and `v` the y coordinate. */
typedef struct _t_BXFixedPoint {
  BXFixed h, v;
} BXFixedPoint;

/* y grows upward: a normalized rectangle has left <= right and bottom <= top. */
typedef struct BXFixedRect {
  BXFixed left, top, right, bottom;
} BXFixedRect;

/* Maps (x, y) to (a*x + c*y + h, b*x + d*y + v). */
typedef struct BXFixedMatrix {
  BXFixed a, b, c, d, h, v;
} BXFixedMatrix;

/* A quadrilateral. The corners of a rectangle come in the order (left, top), (right, top), (left, bottom),
 * (right, bottom). */
typedef struct BXFixedQuad {
  BXFixedPoint p0, p1, p2, p3;
} BXFixedQuad;

typedef struct _t_BXRealPoint {
  float x, y;
} BXRealPoint;

typedef struct FloatRect {
  float x0, y0, x1, y1;
} FloatRect;

/* Maps (x, y) to (a*x + c*y + e, b*x + d*y + f). */
typedef struct FloatMatrix {
  float a, b, c, d, e, f;
} FloatMatrix;

/* The product; what does not fit becomes the nearest number that does. */
TOVK_API BXFixed BXFixedMul(BXFixed a, BXFixed b);
/* The quotient; what does not fit, also for a divisor of 0, becomes the nearest number that does. */
TOVK_API BXFixed BXFixedDiv(BXFixed a, BXFixed b);
/* The number as a float. */
TOVK_API float BXFixedToFloat(BXFixed number);
/* The nearest BXFixed. */
TOVK_API BXFixed FloatToBXFixed(double number);

/* Writes decimal text with at most `places` digits after the point, cut to `size` bytes with the terminator.
 */
TOVK_API void BXFixedToCString(BXFixed number, char* buffer, uint32_t size, int16_t places);
/* Reads a decimal number at the start of the text; 0 when there is none. */
TOVK_API BXFixed BXCStringToFixed(const char* text);

/* Stores the matrix that applies `second` and then `first`. `result` may be one of the operands. */
TOVK_API void BXFixedMatrixConcat(BXFixedMatrix* result, const BXFixedMatrix* first,
                                  const BXFixedMatrix* second);
/* Stores the inverse, or the identity when there is none, and returns `result`. */
TOVK_API BXFixedMatrix* BXFixedMatrixInvert(BXFixedMatrix* result, const BXFixedMatrix* matrix);
/* Stores the transformed point. `result` may be `point`. */
TOVK_API void BXFixedMatrixTransform(BXFixedPoint* result, const BXFixedMatrix* matrix,
                                     const BXFixedPoint* point);
/* Stores the bounding rectangle of the four transformed corners. `result` may be `rect`. */
TOVK_API void BXFixedMatrixTransformRect(BXFixedRect* result, const BXFixedMatrix* matrix,
                                         const BXFixedRect* rect);

#endif
