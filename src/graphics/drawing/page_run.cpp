/*
 * Runs the contents of a page and then its annotations on one port, with one budget for both. Each
 * annotation is first placed, which yields a form, a matrix and a clip, then offered to the
 * client's callback, and then run as content of its own. An interruption of the contents is handed
 * to the annotation pass, which then draws nothing more. Text extraction takes a separate path
 * that uses no port and places the normal appearances by simpler rules.
 */
#include "graphics/drawing/page_run.h"

#include "document/document.h"
#include "document/preferences.h"
#include "graphics/drawing/annotations.h"
#include "graphics/interpreter/port_colors.h"
#include "interactive/annotations/annotation.h"
#include "interactive/annotations/appearance.h"
#include "interactive/annotations/sequence_marker.h"
#include "objects/dictionary.h"
#include "objects/type_tests.h"
#include "support/geometry/float_geometry.h"

namespace tovk {
namespace {

// The form is drawn through `matrix` and inside `clip`, and also inside `formBox` when that is
// set.
struct PlacedAppearance {
  KelObj form;
  graphics::Matrix matrix; /* from form space to the page's default user space */
  graphics::Rect clip;     /* in the page's default user space */
  // In form space, so it is applied after the matrix. Set only for oblique placements.
  std::optional<graphics::Rect> formBox;
  bool isFixedPrint = false; /* positioned relative to the paper, not the page */
};

// Holds references to the options and to the content's Type 3 usage, so both must outlive the
// pass.
class AnnotationPass {
 public:
  AnnotationPass(PDPage page, PDContent& content, const RunOptions& options)
      : page_(page),
        options_(options),
        type3Usage_(content.type3Usage),
        outputIntent_(content.outputIntentSpace) {}
  /* Draws the annotations. If the page contents were `interrupted`, draws nothing but still sends the
   * notifications. Returns whether the page was interrupted so far. */
  bool run(bool interrupted);

 private:
  bool has(uint32_t flag) const { return options_.flags & flag; }
  // kPDDrawAnnotationsOnly takes precedence: with both flags set this is false.
  bool drawsAll() const { return has(kPDDrawAnnotations) && !has(kPDDrawAnnotationsOnly); }
  AppearanceMode mode() const { return has(kPDDrawAnnotationsOnly) ? withoutContents : withContents; }
  bool isWanted(PDAnnot annot) const;
  std::optional<PlacedAppearance> place(PDAnnot annot) const;
  void drawSequenceMarker(PDAnnot annot);
  void PDPageDrawAnnotAppearance(PDAnnot annot, const PlacedAppearance& placed);

  const PDPage page_;
  const RunOptions& options_;
  PageT3Usage& type3Usage_;
  const CQELColorSpace outputIntent_;
  // Set when the contents were interrupted, when a callback cancels or refuses, or when running an
  // appearance is interrupted.
  bool stopped_ = false;
};

bool AnnotationPass::run(bool interrupted) {
  stopped_ = interrupted;
  const bool printing = options_.printing();
  // Leaving here sends no notifications at all, not even when printing. An interrupted page that
  // has drawable annotations goes on, and sends the page's start and end notifications without
  // entering any annotation.
  if (!(printing || drawsAll()) || PDPageCountDrawableAnnots(page_, drawsAll(), has(kPDDrawStamps)) == 0)
    return stopped_;
  const RunCallbacks& callbacks = options_.callbacks;
  if (printing) BXNotifyPageWillDrawAnnots(page_->doc, page_->index, 0);
  // Runs on each way out of the function, also when an error is raised, so that the end
  // notification always follows the start.
  const auto announceEnd = onExit([&] {
    if (printing) BXNotifyPageDidDrawAnnots(page_->doc, page_->index, 0);
  });
  for (const PDAnnot annot :
       options_.layerOrder ? PDPageGetAnnotsInLayerOrder(page_) : PDPageGetAnnotsInPageOrder(page_)) {
    // Checked before the annotation is announced, so a stop leaves no annotation with a start
    // notification but no end. The client is not asked again once the run has stopped.
    stopped_ = stopped_ || callbacks.cancels();
    if (stopped_) break;
    if (printing) BXNotifyAnnotWillDraw(annot, page_->index);
    std::optional<PlacedAppearance> placed;
    // If placing fails, `placed` stays empty. The annotation is skipped, but when printing its end
    // is still announced, with `draws` false.
    unlessDamaged([&] { placed = place(annot); });
    // The client is asked only about annotations that would really be drawn. A refusal skips this
    // one and ends the loop before the next.
    if (placed && options_.annotationProc) stopped_ = !options_.annotationProc(annot, callbacks.monitorData);
    const bool draws = placed && !stopped_;
    if (draws) PDPageDrawAnnotAppearance(annot, *placed);
    if (printing) BXNotifyAnnotDidDraw(annot, page_->index, draws);
    if (draws && PDPrefGetDrawPlacedAppearance()) drawSequenceMarker(annot);
  }
  return stopped_;
}

bool AnnotationPass::isWanted(PDAnnot annot) const {
  // Tested first, so that these marks depend on their own flag alone, even when all other
  // annotations are drawn.
  if (PDAnnotIsTrapNetOrPrinterMark(annot)) return has(kPDDrawPrinterMarks);
  if (drawsAll() || isPartOfDocument(annot)) return true;
  const BXAtom subtype = nameOf(annot, atoms::Subtype);
  // Reached only when printing without drawing all annotations, because run() has already left in
  // the other cases.
  return has(kPDDrawStamps) &&
         (subtype == atoms::Stamp || subtype == atoms::Watermark || atomText(subtype) == "3D");
}

std::optional<PlacedAppearance> AnnotationPass::place(PDAnnot annot) const {
  KelObj form = AnnotGetDrawAppearance(annot, options_.printing(), mode());
  const PDOCContext context = options_.ocContext ? options_.ocContext : PDDocGetOCContext(page_->doc);
  // Tested before the handler is called, so that it is not asked about annotations that will not
  // be drawn.
  if (!isStream(form) || !isWanted(annot) || !PDAnnotIsCurrentlyVisible(annot, context)) return {};

  BXFixedRect fixedRect;
  const bool isFixedPrint = PDAnnotGetRectEx(annot, &fixedRect, options_.pageWidth, options_.pageHeight);
  if (toRect(fixedRect) == graphics::Rect{}) return {};
  // The handler receives the address of the rectangle and may supply another form. Therefore the
  // form's type is tested again, and the rectangle is converted to floats only after this call.
  if (KelObj fitted; PDAnnotHandlerGetAppearance(annot, mode(), &fixedRect, &fitted)) form = fitted;
  if (!isStream(form)) return {};

  FloatRect rect, clip, formBox;
  FloatMatrix matrix;
  BXFixedRectToFloatRect(&rect, &fixedRect);
  const uint32_t flags = PDAnnotGetFlags(annot);
  const float zoom = PDPrefGetAnnotZoomFactor();
  PDAnnotFitAppearanceToRect(rect, flags, form, zoom, page_->rotation, &matrix, &formBox);
  // Takes the same flags, zoom and rotation as the fit above, so that the clip and the matrix
  // agree.
  PDAnnotGetNoZoomNoRotateMatrix(&clip, rect, flags, zoom, page_->rotation, nullptr);
  PlacedAppearance placed = {form, toMatrix(matrix), toRect(clip).normalized(), {}, isFixedPrint};
  /* Only an obliquely rotated or skewed form needs a clip to its BBox. For other forms the transformed
   * BBox equals the annotation's rectangle. */
  const bool isOblique = (matrix.a != 0 || matrix.d != 0) && (matrix.b != 0 || matrix.c != 0);
  // A quarter turn has a = d = 0 and a plain scaling has b = c = 0, so neither is oblique. A turn
  // by 30 degrees has four nonzero values, and the turned BBox then fills only part of its upright
  // clip. An empty BBox is not used, as clipping to it would hide everything.
  if (isOblique && !toRect(formBox).empty()) placed.formBox = toRect(formBox);
  return placed;
}

/* Draws the small box that shows the annotation's sequence number. Creating the box's form XObject must
 * not mark the document as modified. */
void AnnotationPass::drawSequenceMarker(PDAnnot annot) {
  const PDEKelDocDirtyGuard unchanged(page_->doc->kel);
  BXFixedRect box;
  BXFixedMatrix matrix;
  const KelObj form = PDAnnotGetPlacedSequenceMarker(page_, annot, &box, &matrix);
  if (isStream(form)) PDPageDrawAnnotAppearance(annot, {form, toMatrix(matrix), toRect(box).normalized()});
}

// Runs one form with an adjusted copy of the page's options. A matrix without an inverse, such as
// one that scales the width to 0, leaves no area to paint and no way to map the bounds back, so
// nothing is drawn.
void AnnotationPass::PDPageDrawAnnotAppearance(PDAnnot annot, const PlacedAppearance& placed) {
  /* What used up the budget has reported that already. */
  if (!placed.matrix.inverse() || options_.budget->isUsedUp()) return;
  RunOptions options = options_;
  // These flags concern the page as a whole, which already lies below the form.
  options.flags &= ~(kPDDrawBackground | kPDDrawPlaced | kPDDrawPaperThroughProfile);
  options.useOCAsIs = false;
  options.clientMatrix = placed.matrix;
  options.annotation = annot;
  options.resources = PDPageGetKelResources(page_);
  // Usage is recorded with the page's content, because the content object created for the form
  // lasts only for this run.
  options.type3Usage = &type3Usage_;
  if (!options.outputIntentSpace) options.outputIntentSpace = outputIntent_;
  const bool onPaper = placed.isFixedPrint && options.fixedPrintList;
  if (onPaper) options.bounds = placed.clip;
  // The form's content is run in form space, so the bounds must be too: under a scaling by 2,
  // bounds from 0 to 100 become 0 to 50. This has to follow the line above, which may replace the
  // bounds.
  if (options.bounds) options.bounds = unmapBounds(*options.bounds, placed.matrix);

  graphics::Port& port = *options.port;
  const graphics::SavedPortState saved(port);
  // Played before the clip and the matrix are set, so that neither affects it.
  if (const auto& list = onPaper ? options.fixedPrintList : options.contentsList) list->PlayDisplayList(port);
  // The order matters: `clip` is in user space and must be set before the matrix, while `formBox`
  // is in form space and must follow it.
  clipToRect(port, placed.clip);
  port.Concat(placed.matrix);
  if (placed.formBox) clipToRect(port, *placed.formBox);
  stopped_ = PDContentDraw(*PDContentCreate(page_->doc, placed.form), options).interrupted;
}

// Sets no port, which makes PDPageRunContentsAndAnnots supply a null port.
void runPastMonitor(PDPage page, uint32_t flags, MonitorProc monitorProc, void* monitorData,
                    PDOCContext ocContext, bool layered, AnnotationProc annotationProc = nullptr) {
  PDPageRunContentsAndAnnots(page, {.flags = flags,
                                    .callbacks = {.monitorProc = monitorProc, .monitorData = monitorData},
                                    .ocContext = ocContext,
                                    .useOCAsIs = !layered,
                                    .layerOrder = layered,
                                    .annotationProc = annotationProc});
}

/* Positions an annotation's normal appearance for text extraction. Empty when the annotation is hidden,
 * has no appearance or has no area. */
std::optional<PlacedAppearance> placeForReading(PDPage page, PDAnnot annot, PDOCContext context) {
  KelObj form;
  if ((PDAnnotGetFlags(annot) & kPDAnnotHidden) || !PDAnnotGetNormalAppearance(annot, &form) ||
      !PDAnnotIsCurrentlyVisible(annot, context))
    return {};
  const graphics::Rect media = toRect(page->mediaBox).normalized();
  BXFixedRect rect;
  // Without a paper size, the size of the MediaBox is used to position annotations that depend on
  // one.
  PDAnnotGetRectEx(annot, &rect, saturate<uint32_t>(media.width()), saturate<uint32_t>(media.height()));
  if (rect.left == rect.right || rect.bottom == rect.top) return {};
  FloatMatrix matrix;
  // A fixed zoom of 1, rather than the user's preference, keeps text positions independent of that
  // setting.
  PDAnnotGetAppearanceMatrix(annot, form, 1, page->rotation, &matrix, nullptr);
  return PlacedAppearance{form, toMatrix(matrix), toRect(rect)};
}

/* Saves the time of running mere graphics. Without any Resources, text is drawn in a substitute font. */
bool mayHaveText(KelObj page) {
  const KelObj resources = PDPageGetInheritedAttr(page, atoms::Resources);
  // An XObject may be a form that contains text, so its presence counts as much as a font's.
  if (!isDict(resources) || KelDictKnown(resources, atoms::Font) || KelDictKnown(resources, atoms::XObject))
    return true;
  // A graphics state dictionary can select a font as well, so text is possible without a Font
  // category.
  return std::ranges::any_of(dictEntries(entryOf(resources, atoms::ExtGState)), [](const DictEntry& state) {
    return !isNull(entryOf(state.value, atoms::Font));
  });
}

}  // namespace

RunResult PDPageRunContentsAndAnnots(PDPage page, const RunOptions& given) {
  const CompiledContentRef content = PDPageAcquirePDContent(page);
  RunOptions options = given;
  if (!options.port) options.port = QELNewNullPort();
  require(static_cast<bool>(options.port), err::drawingFailed);
  RunBudget budget(page->doc->kel, options.printing() || options.flags & kPDDrawPrintColors);
  // Caps the budget by the page's area: a box of 612 by 792 allows at most 484704. An empty box is
  // left out, as it would reduce the budget to 0.
  if (!content->box.empty())
    budget.page = std::min(budget.page, content->box.width() * content->box.height());
  options.budget = &budget;

  RunResult result;
  if (!(options.flags & kPDDrawAnnotationsOnly)) {
    // Restores the port at the end of this block, so that the clip and matrix left by the contents
    // do not affect the annotations.
    const graphics::SavedPortState saved(*options.port);
    if (options.contentsList) options.contentsList->PlayDisplayList(*options.port);
    options.port->NewPath();
    result = PDContentDraw(*content, options);
  }
  // Called even after an interruption, because the pass still has notifications to send when
  // printing.
  result.interrupted = AnnotationPass(page, *content, options).run(result.interrupted);
  checkPortError(page->doc, options);
  return result;
}

void PDPageRunContentsToPort(PDPage page, uint32_t flags, MonitorProc monitorProc, void* monitorData,
                             PDOCContext ocContext, AnnotationProc annotationProc) {
  runPastMonitor(page, flags, monitorProc, monitorData, ocContext, false, annotationProc);
}

void PDPageRunContentsToPortLayered(PDPage page, uint32_t flags, MonitorProc monitorProc, void* monitorData,
                                    PDOCContext ocContext) {
  runPastMonitor(page, flags, monitorProc, monitorData, ocContext, true);
}

void PDPageParseContentsOCDisabled(PDPage page) {
  PDContentDrawWithOCContext(*PDPageAcquirePDContent(page), {.measure = true, .preloadFonts = true});
}

void PDPageParseContentsAndAnnotAppearances(PDPage page, const RunCallbacks& callbacks, PageParts parts,
                                            bool reportErrors) {
  const PDDoc doc = checked(page).doc;
  const OCContextHolder context(PDOCContextNewWithOCDisabled(doc));
  // Must exist before anything runs, because the callbacks look up their optional content in it.
  PDOCContextCreateVisCache(context.get());
  RunBudget budget(doc->kel);
  RunOptions options = {.callbacks = callbacks,
                        .reportErrors = reportErrors,
                        .ocContext = context.get(),
                        .useOCAsIs = true,
                        .budget = &budget};

  bool stopped = false;
  // Not wrapped in unlessDamaged: an error raised by the contents leaves this function, while a
  // damaged annotation below is merely skipped.
  if ((parts & pageContents) && mayHaveText(page->page))
    stopped = PDContentDraw(*PDPageAcquirePDContent(page, false), options).interrupted;
  if ((parts & pageAnnotations) && !hasOnlyBareLinks(page)) {
    for (const PDAnnot annot : PDPageGetAnnotsInPageOrder(page)) {
      std::optional<PlacedAppearance> placed;
      // After a stop `placed` stays empty, so the remaining annotations are passed over.
      if (!stopped) unlessDamaged([&] { placed = placeForReading(page, annot, context.get()); });
      if (!placed) continue;
      // The same options have served the page contents, so the annotation's fields are filled in
      // only now, and replaced for each further annotation.
      options.clientMatrix = placed->matrix;
      options.annotation = annot;
      options.resources = PDPageGetKelResources(page);
      // While this is pushed, the operators of the form are attributed to the annotation's own
      // optional content.
      PDOCContextPushOCMD(context.get(), PDAnnotGetOCMD(annot));
      unlessDamaged(
          [&] { stopped = PDContentDraw(*PDContentCreate(doc, placed->form), options).interrupted; });
      // Kept outside the guarded call, so that a damaged form does not leave its entry on the
      // stack for the next annotation.
      PDOCContextPopOCMD(context.get());
    }
  }
  PDOCContextSavePageVisCache(context.get(), page);
}

}  // namespace tovk
