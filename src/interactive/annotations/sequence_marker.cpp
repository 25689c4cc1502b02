#include "interactive/annotations/sequence_marker.h"

#include <cstdio>

#include "document/document.h"
#include "document/pages/page_matrices.h"
#include "interactive/annotations/annotation.h"
#include "objects/accessors.h"
#include "support/geometry/fixed_geometry.h"

namespace tovk {
namespace {

/* In points: the marker's height, its font size, and its width for one digit. */
constexpr int markerPoints = 12;
constexpr BXFixed markerHeight = markerPoints * fixedOne;
constexpr BXFixed digitWidth = 10 * fixedOne + fixedOne / 8;
constexpr BXFixed markerInset = 2 * fixedOne;
constexpr BXFixed noteIconWidth = 18 * fixedOne;
constexpr BXFixed noteIconHeight = 22 * fixedOne;

struct MarkerForms : DocumentPart {
  Map<int32_t, KelObj> byNumber;
};

BXFixed markerWidth(int32_t number) {
  int digits = 1;
  for (; number >= 10; number /= 10) ++digits;
  return digits == 1 ? markerHeight : digits * digitWidth;
}

KelObj newMarkerResources(KelDoc doc) {
  const KelObj font = KelNewDict(doc, false, 4);
  putName(font, atoms::BaseFont, atomFromText("Helvetica-Oblique"));
  putName(font, atoms::Name, atomFromText("F1"));
  putName(font, atoms::Subtype, atoms::Type1);
  putName(font, atoms::Type, atoms::Font);
  const KelObj fonts = KelNewDict(doc, false, 1);
  KelDictPutKeyString(fonts, "F1", font);

  const KelObj resources = KelNewDict(doc, false, 2);
  const BXAtom procSets[] = {atoms::PDF, atoms::Text};
  KelDictPut(resources, atoms::ProcSet, KelNewNameOrNameArray(doc, std::size(procSets), procSets));
  KelDictPut(resources, atoms::Font, fonts);
  return resources;
}

KelObj newMarkerForm(KelDoc doc, int32_t number) {
  const BXFixedRect bbox = {0, markerHeight, markerWidth(number), 0};
  const int width = (bbox.right + fixedOne / 2) / fixedOne;
  char content[160];
  const int length =
      snprintf(content, sizeof content,
               "0.5 w 1 g 0 G %d %d %d %d re B 0 g 0 G BT /F1 %d Tf 1 0 0 1 0 0 Tm 2 1.8 Td (%d) Tj ET", 1, 1,
               width - 2, markerPoints - 2, markerPoints, number);

  const KelObj dict = KelNewDict(doc, false, 7);
  putName(dict, atoms::Type, atoms::XObject);
  putName(dict, atoms::Subtype, atoms::Form);
  const int32_t identity[] = {1, 0, 0, 1, 0, 0};
  KelDictPutIntArray(doc, dict, atoms::Matrix, identity, std::size(identity));
  putInteger(dict, atoms::FormType, 1);
  KelDictPutRect(doc, dict, atoms::BBox, &bbox);
  KelDictPut(dict, atoms::Resources, newMarkerResources(doc));

  const BXStm source = BXMemStmRdOpen(content, length);
  auto close = onExit([&] { BXStmClose(source); });
  return KelNewStream(doc, true, source, 0, false, dict, kelNullObj, length);
}

KelObj markerForm(PDDocRec& doc, int32_t number) {
  KelObj& form = documentPart<MarkerForms>(doc).byNumber[number];
  if (!isStream(form)) form = newMarkerForm(doc.kel, number);
  return form;
}

/* Returns the corner of `rect` that appears at the upper left when the page is displayed with `rotation`
 * (in degrees). */
BXFixedPoint displayedCorner(const BXFixedRect& rect, int32_t rotation) {
  switch (rotation) {
    case 90: return {rect.left, rect.bottom};
    case 180: return {rect.right, rect.bottom};
    case 270: return {rect.right, rect.top};
    default: return {rect.left, rect.top};
  }
}

BXFixedRect anchorOf(PDPage page, PDAnnot annot) {
  BXFixedRect rect;
  PDAnnotGetRect(annot, &rect);
  if (PDAnnotGetSubtype(annot) == atoms::Text && !KelDictKnown(annot, atoms::AP))
    return {rect.left, rect.top, fixedAdd(rect.left, noteIconWidth), fixedSub(rect.top, noteIconHeight)};
  if (PDAnnotGetFlags(annot) & kPDAnnotNoRotate) return rect;
  const BXFixedPoint corner = displayedCorner(rect, PDPageGetRotate(page));
  return {corner.h, corner.v, corner.h, corner.v};
}

BXFixedRect rotatedAbout(BXFixedRect rect, BXFixedMatrix rotation, BXFixed x, BXFixed y) {
  BXFixedMatrixPreTranslate(&rotation, fixedSub(0, x), fixedSub(0, y));
  BXFixedMatrixTranslate(&rotation, x, y);
  BXFixedMatrixTransformRect(&rect, &rotation, &rect);
  return rect;
}

BXFixed scaleBetween(BXFixed from, BXFixed to) { return from == 0 ? fixedOne : BXFixedDiv(to, from); }

}  // namespace

KelObj PDAnnotGetSequenceMarker(PDPage page, PDAnnot annot, BXFixedRect* anchor, BXFixedRect* box) {
  const int32_t number = PDPageGetAnnotSequence(page, annot);
  if (number < 0) return kelNullObj;
  const KelObj form = markerForm(*checked(page).doc, number);
  *anchor = anchorOf(page, annot);
  const BXFixed left = fixedAdd(anchor->left, markerInset);
  const BXFixed top = fixedSub(anchor->top, markerInset);
  *box = {left, top, fixedAdd(left, markerWidth(number)), fixedSub(top, markerHeight)};
  return form;
}

KelObj PDAnnotGetPlacedSequenceMarker(PDPage page, PDAnnot annot, BXFixedRect* box, BXFixedMatrix* matrix) {
  BXFixedRect anchor;
  const KelObj form = PDAnnotGetSequenceMarker(page, annot, &anchor, box);
  *matrix = fixedIdentity;
  if (isNull(form)) return form;
  BXFixedMatrix rotation;
  PDPageGetRotationMatrix(page, &rotation);
  BXFixedRect atOrigin = {0, 0, fixedSub(box->right, box->left), fixedSub(box->bottom, box->top)};
  *box = rotatedAbout(*box, rotation, anchor.left, anchor.top);
  PDAnnotFitFormToRectFixed(form, rotation, &atOrigin, matrix);
  BXFixedMatrixTranslate(matrix, fixedSub(box->left, atOrigin.left), fixedSub(box->bottom, atOrigin.bottom));
  return form;
}

void PDAnnotFitFormToRectFixed(KelObj form, const BXFixedMatrix& rotation, BXFixedRect* rect,
                               BXFixedMatrix* matrix) {
  BXFixedRect bbox;
  KelDictGetRect(form, atoms::BBox, &bbox);
  KelDictGetFixedMatrix(form, atoms::Matrix, matrix);
  BXFixedMatrixConcat(matrix, &rotation, matrix);
  BXFixedRect turned;
  BXFixedMatrixTransformRect(&turned, matrix, &bbox);
  BXFixedMatrixTranslate(matrix, fixedSub(0, turned.left), fixedSub(0, turned.bottom));
  BXFixedMatrixPostScale(matrix,
                         scaleBetween(fixedSub(bbox.right, bbox.left), fixedSub(rect->right, rect->left)),
                         scaleBetween(fixedSub(bbox.top, bbox.bottom), fixedSub(rect->top, rect->bottom)));
  *rect = rotatedAbout(*rect, rotation, rect->left, rect->top);
  BXFixedMatrixTranslate(matrix, rect->left, rect->bottom);
}

void PDAnnotMarkerCacheFlush(PDDoc doc) { dropDocumentPart<MarkerForms>(checked(doc)); }

}  // namespace tovk
