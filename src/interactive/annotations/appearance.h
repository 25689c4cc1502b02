/* Selects the appearance stream (a form XObject) of an annotation, and computes the matrix that places it
 * on the page.
 *
 * `zoom` and `rotation` (in degrees) are those of the view; for annotations with kPDAnnotNoZoom or
 * kPDAnnotNoRotate the matrix cancels them. A zoom of 0 or less counts as 1. `pageWidth` and `pageHeight`
 * are in whole points and are used to place watermarks that have a FixedPrint dictionary; 0 means that the
 * size is not known. */
#pragma once

#include "interactive/error_codes.h"
#include "support/error_texts.h"
#include "tovk/pd/annotations.h"

namespace tovk {

/* Calls a procedure of an annotation handler for drawing. Codes that clients register are raised as
 * badAnnotation, which is damage: a handler that fails costs its annotation, not the whole page. */
template <class F>
auto askAnnotHandler(F&& procedure) {
  decltype(procedure()) answer = {};
  const BXErrorCode code = attempt([&] { answer = procedure(); });
  if (code) BXRaise((code >> 16 & 0xFF) == registeredSubsystem ? err::badAnnotation : code);
  return answer;
}

/* Sets `form` to the stream under AP for `kind` (N, R or D) and the annotation's appearance state. When
 * there is none or it cannot be read, sets `form` to the null object and returns false. */
bool PDAnnotGetAppearance(PDAnnot annot, KelObj* form, BXAtom kind);
bool PDAnnotGetNormalAppearance(PDAnnot annot, KelObj* form);
/* Sets `form` to the result of calling GetAppearance of the subtype's handler with `mode` and `rect`
 * (which may be null). If there is no such procedure, `form` is the normal appearance. Returns whether
 * `form` is a stream. */
bool PDAnnotHandlerGetAppearance(PDAnnot annot, uint32_t mode, const BXFixedRect* rect, KelObj* form);

/* Gets the normalized Rect. Returns true when a watermark's FixedPrint dictionary has moved it. */
bool PDAnnotGetRectEx(PDAnnot annot, BXFixedRect* rect, uint32_t pageWidth, uint32_t pageHeight);

/* Sets `displayed` to `rect`, scaled and rotated about its upper-left corner as kPDAnnotNoZoom and
 * kPDAnnotNoRotate in `flags` require. `matrix`, which may be null, gets that transformation. */
void PDAnnotGetNoZoomNoRotateMatrix(FloatRect* displayed, const FloatRect& rect, uint32_t flags, float zoom,
                                    int32_t rotation, FloatMatrix* matrix);
/* Like PDAnnotGetNoZoomNoRotateMatrix, with the annotation's own rectangle and flags. */
void PDAnnotGetViewPlacement(FloatRect* displayed, PDAnnot annot, float zoom, int32_t rotation,
                             FloatMatrix* matrix, uint32_t pageWidth, uint32_t pageHeight);

/* Sets `matrix` to the transformation from form space to the page's default user space that fits the form
 * into `rect`. The form's own Matrix is included. `bbox`, which may be null, gets the form's normalized
 * BBox. */
void PDAnnotFitAppearanceToRect(const FloatRect& rect, uint32_t flags, KelObj form, float zoom,
                                int32_t rotation, FloatMatrix* matrix, FloatRect* bbox);
/* Like PDAnnotFitAppearanceToRect, with the annotation's own rectangle and flags. */
void PDAnnotGetAppearanceMatrix(PDAnnot annot, KelObj form, float zoom, int32_t rotation, FloatMatrix* matrix,
                                FloatRect* bbox);

}  // namespace tovk
