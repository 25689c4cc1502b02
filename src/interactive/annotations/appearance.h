/* Which form shows an annotation, and the matrix that puts it on the page.
 *
 * `zoom` and `rotation` (in degrees) are those of the view: annotations with kPDAnnotNoZoom or
 * kPDAnnotNoRotate undo them. A zoom of 0 or less counts as 1. `pageWidth` and `pageHeight` are whole points
 * and place watermarks that have a FixedPrint dictionary; 0 means that the size is not known. */
#pragma once

#include "tovk/pd/annotations.h"

namespace tovk {

/* The stream under AP for `kind` (N, R or D) and the annotation's state. False, with the null object, when
 * there is none or it cannot be read. */
bool PDAnnotGetAppearance(PDAnnot annot, KelObj* form, BXAtom kind);
bool PDAnnotGetNormalAppearance(PDAnnot annot, KelObj* form);
/* Sets `form` to what GetAppearance of the subtype's handler returns for `mode` and `rect` (which may be
 * null); without such a procedure, to the normal appearance. Returns whether `form` is a stream. */
bool PDAnnotHandlerGetAppearance(PDAnnot annot, uint32_t mode, const BXFixedRect* rect, KelObj* form);

/* Gets the normalized Rect. Returns true when a watermark's FixedPrint dictionary has moved it. */
bool PDAnnotGetRectEx(PDAnnot annot, BXFixedRect* rect, uint32_t pageWidth, uint32_t pageHeight);

/* Scales and turns `rect` about its upper-left corner as the flags ask. `matrix` may be null. */
void PDAnnotGetNoZoomNoRotateMatrix(FloatRect* displayed, const FloatRect& rect, uint32_t flags, float zoom,
                                    int32_t rotation, FloatMatrix* matrix);
/* The same for the annotation's own rectangle and flags. */
void PDAnnotGetViewPlacement(FloatRect* displayed, PDAnnot annot, float zoom, int32_t rotation,
                             FloatMatrix* matrix, uint32_t pageWidth, uint32_t pageHeight);

/* The matrix from form space to the page, the form's own Matrix included, that fits the form into `rect`.
 * `bbox`, which may be null, gets the form's normalized BBox. */
void PDAnnotFitAppearanceToRect(const FloatRect& rect, uint32_t flags, KelObj form, float zoom,
                                int32_t rotation, FloatMatrix* matrix, FloatRect* bbox);
/* The same for the annotation's own rectangle and flags. */
void PDAnnotGetAppearanceMatrix(PDAnnot annot, KelObj form, float zoom, int32_t rotation, FloatMatrix* matrix,
                                FloatRect* bbox);

}  // namespace tovk
