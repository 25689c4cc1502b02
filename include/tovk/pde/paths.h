/* Path elements.
 *
 * The data of a path is a list of 32-bit words: a PDEPathSegment, its operands as BXFixed, the next segment.
 * If a file has coordinates that BXFixed cannot hold, the parser divides them, the line width and the dashes
 * by a power of two, and scales the element's matrix up to make up for it. If the matrix would have a
 * translation that BXFixed cannot hold, the parser moves the coordinates' origin near that of the content. */
#ifndef TOVK_PDE_PATHS_H
#define TOVK_PDE_PATHS_H

#include "tovk/pde/objects.h"

typedef enum PDEPathSegment {
  kPDEMoveTo,   /* x y */
  kPDELineTo,   /* x y */
  kPDECurveTo,  /* x1 y1 x2 y2 x3 y3 */
  kPDECurveToV, /* x2 y2 x3 y3 */
  kPDECurveToY, /* x1 y1 x3 y3 */
  kPDERect,     /* x y width height */
  kPDEClosePath
} PDEPathSegment;

/* How a path is painted. In a clip, kPDEFill selects the nonzero winding rule, anything else even-odd. */
enum { kPDEInvisible = 0x0, kPDEStroke = 0x1, kPDEFill = 0x2, kPDEEoFill = 0x4 };

/* Returns an empty, invisible path with the identity matrix and no graphics state. */
TOVK_API PDEPath PDEPathCreate(void);
/* Appends a PDEPathSegment. Its operands are taken from the numbers in the order x1, y1, x2, y2, x3, y3,
 * whatever they mean: the width of a rectangle is `x2`. The other numbers are ignored. */
TOVK_API void PDEPathAddSegment(PDEPath path, uint32_t segment, BXFixed x1, BXFixed y1, BXFixed x2,
                                BXFixed y2, BXFixed x3, BXFixed y3);
/* Returns the length of the data in bytes. Unless `data` is NULL, also fills its `size` bytes: with as much
 * of the data as fits, then with zeros. */
TOVK_API uint32_t PDEPathGetData(PDEPath path, int32_t* data, uint32_t size);
/* Replaces the path's data by a copy of `size` bytes. Data that is empty, has an unknown segment or ends
 * inside a segment raises kBXErrBadParameter. */
TOVK_API void PDEPathSetData(PDEPath path, const int32_t* data, uint32_t size);
/* Returns how the path is painted: kPDEInvisible, or kPDEStroke, kPDEFill and kPDEEoFill combined. */
TOVK_API uint32_t PDEPathGetPaintOp(PDEPath path);
/* Sets how the path is painted. With both kPDEFill and kPDEEoFill, the even-odd rule applies. */
TOVK_API void PDEPathSetPaintOp(PDEPath path, uint32_t paintOp);

#endif
