/*
 * Finds the form that draws an annotation and computes where it lands on the page. The form comes
 * from the annotation's handler or from its AP entry. Placement takes the annotation's rectangle,
 * moved for a watermark with fixed print settings, fits the form's box into it, and then undoes
 * the view's zoom and rotation as far as the flags ask. The displayed rectangle and the appearance
 * matrix both go through undoView, so they agree on the corner that stays fixed.
 */
#include "interactive/annotations/appearance.h"

#include <cmath>

#include "interactive/annotations/annotation.h"
#include "interactive/handler_list.h"
#include "objects/accessors.h"
#include "support/geometry/fixed_geometry.h"
#include "support/geometry/float_geometry.h"

namespace tovk {
namespace {

FloatRect normalized(FloatRect rect) {
  FloatRectNormalize(&rect, &rect);
  return rect;
}

FloatRect transformed(FloatRect rect, const FloatMatrix& matrix) {
  FloatMatrixTransformRect(&rect, &rect, &matrix);
  return rect;
}

/* The Matrix entry; the identity unless that is an array of six elements. */
FloatMatrix matrixOf(KelObj dict) {
  const KelObj array = entryOf(dict, atoms::Matrix);
  float m[6];
  if (lengthOf(array) != std::ssize(m)) return floatIdentity;
  KelArrayGetFloats(array, m, std::size(m));
  return {m[0], m[1], m[2], m[3], m[4], m[5]};
}

FloatRect bboxOf(KelObj form) {
  float sides[4] = {};
  KelDictGetFloats(form, atoms::BBox, sides, std::size(sides));
  return normalized({sides[0], sides[1], sides[2], sides[3]});
}

FloatRect floatRectOf(PDAnnot annot, uint32_t pageWidth, uint32_t pageHeight) {
  BXFixedRect fixed;
  PDAnnotGetRectEx(annot, &fixed, pageWidth, pageHeight);
  FloatRect rect;
  BXFixedRectToFloatRect(&rect, &fixed);
  return rect;
}

// Only the size of the rectangle is used, not its position. With an identity matrix, a 100 by 50
// rectangle on a 600 by 800 page with H 0.5 and V 0.25 moves by 300 and 200, to [300 200 400 250].
void placeWatermark(BXFixedRect* rect, KelObj fixedPrint, uint32_t pageWidth, uint32_t pageHeight) {
  FloatRect given;
  BXFixedRectToFloatRect(&given, rect);
  FloatRect placed =
      transformed({0, 0, FloatRectWidth(&given), FloatRectHeight(&given)}, matrixOf(fixedPrint));
  const float dx = static_cast<float>(pageWidth) * KelDictGetFloat(fixedPrint, atoms::H);
  const float dy = static_cast<float>(pageHeight) * KelDictGetFloat(fixedPrint, atoms::V);
  placed = {placed.x0 + dx, placed.y0 + dy, placed.x1 + dx, placed.y1 + dy};
  FloatRectToBXFixedRect(rect, &placed);
}

// Builds a matrix around the upper left corner (x0, y1), which stays in place. For NoZoom at zoom
// 2, [100 100 200 150] becomes [100 125 150 150], which the view then enlarges to its nominal
// size. A zoom of 0 or less leaves the scale at 1.
FloatMatrix undoView(const FloatRect& rect, uint32_t flags, float zoom, int32_t rotation) {
  const float scale = (flags & kPDAnnotNoZoom) && zoom > 0 ? 1 / zoom : 1;
  FloatMatrix matrix;
  // The rotation has to be given as 0, 90, 180 or 270, since other values fall to the default and
  // turn nothing. Without the NoRotate flag the default is taken as well.
  switch (flags & kPDAnnotNoRotate ? rotation : 0) {
    case 90: matrix = {0, scale, -scale, 0, 0, 0}; break;
    case 180: matrix = {-scale, 0, 0, -scale, 0, 0}; break;
    case 270: matrix = {0, -scale, scale, 0, 0, 0}; break;
    default: matrix = {scale, 0, 0, scale, 0, 0};
  }
  // The corner is moved to the origin before the turn and back after it. Without this pair the
  // annotation would swing around the origin of the page.
  FloatMatrixPreTranslate(&matrix, &matrix, -rect.x0, -rect.y1);
  FloatMatrixPostTranslate(&matrix, &matrix, rect.x0, rect.y1);
  return matrix;
}

KelObj appearanceOf(PDAnnot annot, BXAtom kind) {
  KelObj form = entryOf(entryOf(annot, atoms::AP), kind);
  // The entry is either the form itself or a dictionary of forms by state. For a check box with
  // the states Yes and Off, AS picks one; without a name in AS there is no appearance.
  if (isDict(form)) {
    const KelObj state = KelDictGet(annot, atoms::AS);
    form = isName(state) ? KelDictGetKey(form, state) : kelNullObj;
  }
  return isStream(form) ? form : kelNullObj;
}

/* An appearance that fits its rectangle but for rounding is not scaled. Or at 150 %, where a line 1 point
 * wide has 1.5 pixels, some fields of a form would have thin borders and others thick ones. */
float scaleTo(float target, float source) {
  constexpr float roundingError = 0.01F; /* points */
  // A target of 100.004 and a source of 100 give exactly 1, while 50 and 100 give 0.5. The caller
  // rules out an empty source, so there is no division by zero.
  return std::fabs(target - source) < roundingError ? 1 : target / source;
}

}  // namespace

// An annotation that cannot be read counts as one without an appearance: the form is the null
// object and the result false.
bool PDAnnotGetAppearance(PDAnnot annot, KelObj* form, BXAtom kind) {
  *form = readOr(kelNullObj, [&] { return appearanceOf(annot, kind); });
  return !isNull(*form);
}

bool PDAnnotGetNormalAppearance(PDAnnot annot, KelObj* form) {
  return PDAnnotGetAppearance(annot, form, atoms::N);
}

bool PDAnnotHandlerGetAppearance(PDAnnot annot, uint32_t mode, const BXFixedRect* rect, KelObj* form) {
  *form = kelNullObj;
  PDAnnotHandler* handler = PDGetAnnotHandlerByName(PDAnnotGetSubtype(annot));
  // Without a handler procedure the N entry is used, whatever the mode and rectangle are. A
  // handler's answer counts as an appearance only if it is a stream.
  if (!TOVK_HAS_PROC(handler, GetAppearance)) return PDAnnotGetNormalAppearance(annot, form);
  *form = askAnnotHandler([&] { return handler->GetAppearance(handler, annot, rect, mode); });
  return isStream(*form);
}

// Fills in the rectangle in either case; the result tells whether FixedPrint has moved it. A page
// width or height of 0 asks for the plain Rect entry.
bool PDAnnotGetRectEx(PDAnnot annot, BXFixedRect* rect, uint32_t pageWidth, uint32_t pageHeight) {
  KelDictGetRect(checkedAnnot(annot), atoms::Rect, rect);
  BXFixedRectNormalize(rect);
  if (pageWidth == 0 || pageHeight == 0 || nameOf(annot, atoms::Subtype) != atoms::Watermark) return false;
  const KelObj fixedPrint = KelDictGetKeyString(annot, "FixedPrint");
  if (!isDict(fixedPrint)) return false;
  placeWatermark(rect, fixedPrint, pageWidth, pageHeight);
  return true;
}

void PDAnnotGetNoZoomNoRotateMatrix(FloatRect* displayed, const FloatRect& rect, uint32_t flags, float zoom,
                                    int32_t rotation, FloatMatrix* matrix) {
  // A copy is taken before anything is written, so the output may be the same object as the input
  // rectangle.
  const FloatRect ordered = normalized(rect);
  const FloatMatrix undo = undoView(ordered, flags, zoom, rotation);
  *displayed = transformed(ordered, undo);
  if (matrix) *matrix = undo;
}

void PDAnnotGetViewPlacement(FloatRect* displayed, PDAnnot annot, float zoom, int32_t rotation,
                             FloatMatrix* matrix, uint32_t pageWidth, uint32_t pageHeight) {
  PDAnnotGetNoZoomNoRotateMatrix(displayed, floatRectOf(annot, pageWidth, pageHeight), PDAnnotGetFlags(annot),
                                 zoom, rotation, matrix);
}

// Maps the form's box through its Matrix and stretches the result to the rectangle. With an
// identity Matrix, a box [0 0 100 20] and a rectangle [50 700 250 740], both scales are 2 and the
// form's corner (100, 20) lands on (250, 740).
void PDAnnotFitAppearanceToRect(const FloatRect& rect, uint32_t flags, KelObj form, float zoom,
                                int32_t rotation, FloatMatrix* matrix, FloatRect* bbox) {
  const FloatRect target = normalized(rect);
  const FloatRect formBox = bboxOf(form);
  FloatMatrix fit = matrixOf(form);
  const FloatRect source = transformed(formBox, fit);
  // The box is moved to the origin before scaling, or its offset would be scaled too and the form
  // would miss the rectangle.
  FloatMatrixPostTranslate(&fit, &fit, -source.x0, -source.y0);
  // An empty box has no size to divide by, so it is moved into place but not scaled.
  if (FloatRectIsNonEmpty(&source)) {
    FloatMatrixPostScale(&fit, &fit, scaleTo(FloatRectWidth(&target), FloatRectWidth(&source)),
                         scaleTo(FloatRectHeight(&target), FloatRectHeight(&source)));
  }
  FloatMatrixPostTranslate(&fit, &fit, target.x0, target.y0);
  const FloatMatrix undo = undoView(target, flags, zoom, rotation);
  // The view is undone last, because undoView works in page coordinates, around the corner of the
  // target rectangle.
  FloatMatrixConcat(matrix, &fit, &undo);
  // This is the box in the form's own coordinates, before its Matrix is applied.
  if (bbox) *bbox = formBox;
}

void PDAnnotGetAppearanceMatrix(PDAnnot annot, KelObj form, float zoom, int32_t rotation, FloatMatrix* matrix,
                                FloatRect* bbox) {
  // The page size of 0 means that a watermark is placed by its Rect entry here, without regard to
  // FixedPrint.
  PDAnnotFitAppearanceToRect(floatRectOf(annot, 0, 0), PDAnnotGetFlags(annot), form, zoom, rotation, matrix,
                             bbox);
}

}  // namespace tovk
