/*
 * Decides which of a page's annotations print, and draws their appearance streams. visibleAnnots
 * lists the annotations that optional content shows, and chooseAppearance gives those that pass
 * the print rules a form and a rectangle. The three functions after the unnamed namespace each
 * rebuild this list, so the forms examined for flattening, the marked area and the drawing itself
 * follow one set of rules.
 */
#include "printing/pages/annotations.h"

#include "document/document.h"
#include "document/preferences.h"
#include "graphics/drawing/annotations.h"
#include "graphics/interpreter/port_colors.h"
#include "graphics/interpreter/printer_groups.h"
#include "interactive/annotations/annotation.h"
#include "interactive/annotations/appearance.h"
#include "interactive/annotations/sequence_marker.h"
#include "objects/type_tests.h"
#include "printing/port/print_port.h"
#include "support/geometry/float_geometry.h"

namespace tovk {
namespace {

struct PrintedAnnot {
  PDAnnot annot;
  KelObj form = kelNullObj; /* the appearance; null if not printed */
  BXFixedRect rect = {};
  bool isOnSheet = false; /* `rect` is relative to the paper, not the page */
  bool isOrdinary = true; /* printing depends on `annotMode` and the Print flag */
};

/* For annotation types that ignore the Print flag, returns whether to print this one. Empty for ordinary
 * annotations. */
std::optional<bool> ruleOfItsKind(PDAnnot annot, const PrintParamsRec& params) {
  if (PDAnnotIsTypewriter(annot) || PDAnnotIsScreen(annot)) return true;
  switch (nameOf(annot, atoms::Subtype)) {
    case atoms::TrapNet: return (params.annotFlagMode & kPDPrintTrapNetworks) != 0;
    case atoms::PrinterMark: return (params.annotFlagMode & kPDPrintPrinterMarkAnnots) != 0;
    case atoms::Watermark:
      return params.annotMode == kPDPrintAllAnnots || params.annotMode == kPDPrintStampsAndFields;
    default: return std::nullopt;
  }
}

// Both the mode and the Print flag must allow it. Widgets pass in every mode. Popups are excused
// from the flag but not from the mode, so kPDPrintStampsAndFields leaves them out.
bool ordinaryAnnotPrints(PDAnnot annot, const PrintParamsRec& params) {
  const BXAtom subtype = nameOf(annot, atoms::Subtype);
  const bool inMode = params.annotMode == kPDPrintAllAnnots || PDAnnotIsWidget(annot) ||
                      (params.annotMode == kPDPrintStampsAndFields && subtype == atoms::Stamp);
  return inMode && (PDAnnotGetFlags(annot) & kPDAnnotPrint || subtype == atoms::Popup);
}

// `form` is set last, so an early return or an exception leaves it null, which means not drawn.
// `isOrdinary` is set before the returns because PrintPageAnnots reads it for undrawn annotations
// too.
void chooseAppearance(PrintedAnnot& printed, const PageToPrint& page) {
  const PrintParamsRec& params = page.params;
  const PDAnnot annot = printed.annot;
  const std::optional<bool> rule = ruleOfItsKind(annot, params);
  printed.isOrdinary = !rule;
  // The Hidden flag wins even over a rule that ignores the Print flag.
  if (PDAnnotGetFlags(annot) & kPDAnnotHidden || !(rule ? *rule : ordinaryAnnotPrints(annot, params)) ||
      !AnnotHandlerWantsDraw(annot))
    return;
  printed.isOnSheet = PDAnnotGetRectEx(annot, &printed.rect, saturate<uint32_t>(page.sheet.width),
                                       saturate<uint32_t>(page.sheet.height));
  const AppearanceMode mode = params.annotMode == kPDPrintFieldsOnly ? withoutContents : withContents;
  KelObj form;
  if (toRect(printed.rect) != graphics::Rect{} &&
      PDAnnotHandlerGetAppearance(annot, mode, &printed.rect, &form))
    printed.form = form;
}

/* Returns the annotations that optional content leaves visible, in drawing order. Damaged ones are not
 * printed. */
Vector<PrintedAnnot> visibleAnnots(const PageToPrint& page) {
  const PrintParamsRec& params = page.params;
  const PDEKelDocDirtyGuard unchanged(PDDocGetKelDoc(PDPageGetDoc(page.page)));
  const bool countAll = params.annotMode == kPDPrintAllAnnots || params.annotFlagMode != 1;
  Vector<PDAnnot> annots;
  unlessDamaged([&] {
    if (PDPageCountDrawableAnnots(page.page, countAll, params.annotMode == kPDPrintStampsAndFields) > 0)
      annots = PDPageGetAnnotsInLayerOrder(page.page);
  });
  Vector<PrintedAnnot> visible;
  for (const PDAnnot annot : annots)
    unlessDamaged([&] {
      // The entry is added before its appearance is chosen. If that fails on damage, the entry
      // stays with a null form and the loop goes on with the next annotation.
      if (PDAnnotIsCurrentlyVisible(annot, page.ocContext))
        chooseAppearance(visible.emplace_back(PrintedAnnot{annot}), page);
    });
  return visible;
}

/* Draws a form clipped to `rect`. `matrix` maps form space to the port's user space. */
void DrawFormInRect(const PageToPrint& page, const graphics::PortRef& target, KelObj form,
                    const graphics::Matrix& matrix, const graphics::Rect& rect) {
  // A matrix without an inverse flattens the form to a line or a point, so there is nothing to
  // draw. The clip must precede Concat, because `rect` is not in form space.
  if (!matrix.inverse()) return;
  const SavedPortState saved(*target);
  clipToRect(*target, rect.normalized());
  target->Concat(matrix);
  drawForPrinting(page, *PDContentCreate(page.content->doc, form), target, unboundedRect);
}

void PrintAnnotAppearance(const PageToPrint& page, const graphics::PortRef& target,
                          const PrintedAnnot& printed) {
  FloatRect rect, clip;
  FloatMatrix matrix;
  BXFixedRectToFloatRect(&rect, &printed.rect);
  const uint32_t flags = PDAnnotGetFlags(printed.annot);
  // A rectangle on the sheet does not turn with the page, so no rotation is applied.
  const int rotation = printed.isOnSheet ? 0 : pageRotation(page.page);
  PDAnnotFitAppearanceToRect(rect, flags, printed.form, 1, rotation, &matrix, nullptr);
  PDAnnotGetNoZoomNoRotateMatrix(&clip, rect, flags, 1, rotation, nullptr);

  // Declared outside the `if` so that the group stays open until the form has been drawn.
  std::optional<OpenPrinterGroup> hooks;
  if (nameOf(printed.annot, atoms::Subtype) == atoms::TrapNet)
    hooks.emplace(*target, PrinterGroup::trapNetwork, printed.annot);
  DrawFormInRect(page, target, printed.form, toMatrix(matrix), toRect(clip));
}

void printSequenceMarker(const PageToPrint& page, const graphics::PortRef& target, PDAnnot annot) {
  BXFixedRect box;
  BXFixedMatrix matrix;
  const KelObj form = PDAnnotGetPlacedSequenceMarker(page.page, annot, &box, &matrix);
  if (isStream(form)) DrawFormInRect(page, target, form, toMatrix(matrix), toRect(box));
}

// For a sheet annotation, undoing `fromPage` makes the paper's space current, without a clip to
// the printed area, so it may lie beside the page. Others get the clip and UserUnit scale of
// enterPageSpace. The saved state keeps either change from reaching the next annotation.
void printAnnot(const PageToPrint& page, const graphics::PortRef& target, const PrintedAnnot& printed) {
  const SavedPortState saved(*target);
  if (printed.isOnSheet)
    target->Concat(page.sheet.fromPage.inverse().value_or(graphics::Matrix{}));
  else
    enterPageSpace(page, *target);
  PrintAnnotAppearance(page, target, printed);
  if (printed.isOrdinary && PDPrefGetDrawPlacedAppearance()) printSequenceMarker(page, target, printed.annot);
}

}  // namespace

Vector<KelObj> printedAppearances(const PageToPrint& page) {
  Vector<KelObj> forms;
  for (const PrintedAnnot& printed : visibleAnnots(page))
    if (!isNull(printed.form)) forms.push_back(printed.form);
  return forms;
}

// Only sheet annotations can enlarge the area, since printAnnot clips the others to it. A printed
// area of 0 0 600 800 and a watermark that maps to -20 10 100 60 give -20 0 600 800.
graphics::Rect markedArea(const PageToPrint& page) {
  graphics::Rect area = printedArea(page.page, page.params);
  const std::optional<graphics::Matrix> toPage = page.sheet.fromPage.inverse();
  for (const PrintedAnnot& printed : visibleAnnots(page))
    if (toPage && printed.isOnSheet && !isNull(printed.form))
      area = unite(area, toPage->map(toRect(printed.rect).normalized()));
  return area;
}

void PrintPageAnnots(const PageToPrint& page, const graphics::PortRef& target) {
  const Vector<PrintedAnnot> annots = visibleAnnots(page);
  if (annots.empty()) return;
  PDDoc doc = page.content->doc;
  const int32_t number = PDPageGetNumber(page.page);
  const PDEKelDocDirtyGuard unchanged(PDDocGetKelDoc(doc));
  BXNotifyPageWillDrawAnnots(doc, number, reinterpret_cast<uintptr_t>(page.stm));
  // Runs even if an exception leaves the loop, so the page's will-draw notification is matched. It
  // is declared after `unchanged` and so runs while that guard still holds.
  auto announceEnd =
      onExit([&] { BXNotifyPageDidDrawAnnots(doc, number, reinterpret_cast<uintptr_t>(page.stm)); });
  for (const PrintedAnnot& printed : annots) {
    // Unprinted annotations with a rule of their own are skipped silently. An unprinted ordinary
    // one still gets both notifications, with `drawn` false.
    if (isNull(printed.form) && !printed.isOrdinary) continue;
    BXNotifyAnnotWillDraw(printed.annot, number);
    const bool drawn = !isNull(printed.form) && !unlessDamaged([&] { printAnnot(page, target, printed); });
    BXNotifyAnnotDidDraw(printed.annot, number, drawn);
  }
}

}  // namespace tovk
