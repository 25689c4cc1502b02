/*
 * Collects a job's settings for one page and draws the content, then the annotations, into a port.
 * Both go through drawForPrinting, which turns the settings into run options and decides whether a
 * failure is raised or only noted on the document. They also share one work budget, which
 * PrintPageIntoPort owns.
 */
#include "document/document.h"
#include "graphics/interpreter/run_budget.h"
#include "printing/pages/annotations.h"
#include "printing/pages/page.h"
#include "printing/port/print_port.h"

namespace tovk {

// The result refers to the job's parameters, failure code and cancel state, so it must not outlive
// the job.
PageToPrint pageToPrint(PrintJob& job, PDPage page, CompiledContentRef content) {
  PageToPrint result{page, std::move(content), job.params, job.ocContext.get()};
  if (page) result.sheet = ComputePrintPageMatrix(page, job.client, job.sheet);
  result.stm = job.stm();
  result.failure = &job.pageFailure;
  if (job.port->conversionSpace()->profile) result.outputIntent = job.port->conversionSpace();
  if (job.client.cancelQueryProc) {
    result.cancelProc = [](void* data) -> BXBool { return static_cast<PrintJob*>(data)->askCancel(); };
    result.cancelData = &job;
  }
  return result;
}

graphics::Rect printedArea(PDPage page, const PrintParamsRec& params) {
  return params.pageArea ? toRect(*params.pageArea).normalized() : pageClipBox(page);
}

graphics::Rect enterPageSpace(const PageToPrint& page, graphics::Port& target) {
  const double unit = page.params.pageArea ? 1 : PDPageGetUserUnitSize(page.page);
  const graphics::Rect area = printedArea(page.page, page.params);
  target.NewPath();
  target.Rectangle(area.x0, area.y0, area.x1, area.y1);
  target.Clip();
  target.NewPath();
  target.Scale(unit, unit);
  // The clip was set in points, before scaling, so the area is converted here. With a UserUnit of
  // 2, 0 0 600 800 becomes 0 0 300 400.
  return graphics::Matrix{1 / unit, 0, 0, 1 / unit, 0, 0}.map(area);
}

bool drawForPrinting(const PageToPrint& page, PDContent& content, const graphics::PortRef& target,
                     const graphics::Rect& bounds) {
  const PrintParamsRec& params = page.params;
  RunOptions options = {.port = target, .flags = kPDDrawForPrinter | kPDDrawPrintColors, .bounds = bounds};
  if (page.simulatesOverprint) options.flags |= kPDDrawOverprintPreview;
  if (params.useProofProfile) options.flags |= kPDDrawPrinterProfile;
  const bool isPageContent = page.page && &content == page.content.get();
  if (params.useProofProfile && params.proofAbsoluteIntent && isPageContent)
    options.flags |= kPDDrawPaperThroughProfile;
  options.callbacks = {.cancelProc = page.cancelProc, .cancelData = page.cancelData};
  if (page.page && !isPageContent) options.resources = PDPageGetKelResources(page.page);
  options.outputIntentSpace = page.outputIntent;
  options.ocContext = page.ocContext;
  options.budget = page.budget;

  RunResult result;
  const BXErrorCode damage = unlessDamaged([&] {
    result = PDContentDrawWithOCContext(content, options);
    require(!result.interrupted, err::userCanceled);
  });
  // The port's own error is checked first and raised, so it is not recorded as damage to the
  // document.
  if (const CTAVError& failure = target->GetTAVError()) BXRaise(static_cast<BXErrorCode>(failure.GetID()));
  if (damage == err::drawingFailed && page.failure) *page.failure = damage;
  if (damage) PDDocNoteDrawError(content.doc, damage, nullptr);
  return !damage && !result.lacksResource;
}

// `page` is a copy, so the pointer to the local budget never reaches the caller's object.
void PrintPageIntoPort(PageToPrint page, const graphics::PortRef& target) {
  RunBudget budget(page.content->doc->kel, true);
  page.budget = &budget;
  {
    // This scope ends before the annotations are drawn, because printAnnot enters page space
    // itself. Otherwise the UserUnit scale would apply twice.
    const SavedPortState saved(*target);
    drawForPrinting(page, *page.content, target, enterPageSpace(page, *target));
  }
  PrintPageAnnots(page, target);
}

}  // namespace tovk
