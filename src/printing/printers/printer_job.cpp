/*
 * Opens a printer for a job and decides which pages go to it and in what form. Both entry points
 * fill a WinPrintRec: printOnPrinter leaves that to WinPrintOpenDC and then picks PostScript or
 * raster pages, while PDDocPrintPagesToDC sets the fields itself and runs a small loop over
 * WinRenderPage. Permissions are tested before the printer is opened, and the resulting
 * lowResolutionOnly and imageMode later steer the choice of route and resolution.
 */
#include "printing/printers/printer_job.h"

#include "document/document.h"
#include "printing/job/params.h"
#include "printing/printers/raster_page.h"
#include "tovk/pdoc/configurations.h"
#include "tovk/pdoc/contexts.h"
#include "tovk/pdoc/usage.h"

namespace tovk {
namespace {

bool allows(PDDoc doc, int32_t operation) {
  return PDDocPermRequest(doc, kPDPermObjDocument, operation, nullptr) == kPDPermGranted;
}

/* If pages are turned to fit the paper, it need not be in landscape. Upright pages would be upside down
 * there. */
std::unique_ptr<printer::Printer> openPrinter(const char* name, const char* outputFile,
                                              const TOVKPrinterSettings* given, bool turnsPages) {
  /* The longest paper is 10 m, in units of 0.1 mm. The scale is a percentage. */
  constexpr int32_t longestPaper = 100000, largestScale = 10000;
  const auto all = given ? takeSizedRecord(given) : TOVKPrinterSettings{};
  require(all.paperWidth <= longestPaper && all.paperLength <= longestPaper && all.scale <= largestScale);
  // A scale of zero or less, as in the empty record used when no settings are given, becomes 100
  // percent.
  const printer::PrinterSettings settings = {all.landscape && !turnsPages, all.monochrome != 0,
                                             all.paperWidth, all.paperLength,
                                             all.scale > 0 ? all.scale : 100};
  return printer::Printer::open(name, outputFile, &settings);
}

void PDPagePrintToDC(WinPrintRec& job, PDPage page) {
  // Has to be in place before WinRenderPage, which hands this context to the drawing as a raw
  // pointer.
  job.ocContext.reset(PDOCContextNewWithInitialState(job.doc));
  PDOCContextApplyAutoStateChanges(job.ocContext.get(), PDDocGetOCConfig(job.doc), atoms::Print);
  job.printer->startPage();
  // The flags stay 0, so annotations are not requested and PrinterPage skips its search for fixed
  // watermarks.
  WinRenderPage(job, page, {.fit = PageFit::shrinkOrExpand});
  job.printer->endPage();
}

void PDDocPrintRangeToDC(WinPrintRec& job) {
  job.printer->startDoc(nullptr, printer::Printer::Pages::asMarks);
  for (int32_t page = job.firstPage; page <= job.lastPage; ++page)
    PDPagePrintToDC(job, AcquiredPDPage(job.doc, page));
  job.printer->endDoc();
}

}  // namespace

bool WinPrintOpenDC(PDDoc doc, const TOVKPrintParamsRec& request, WinPrintRec& job) {
  job.doc = &checked(doc);
  job.request = request;
  job.lowResolutionOnly = !allows(doc, kPDPermOprPrintHigh);
  // Without the high-quality permission the job may still go on at low resolution, but this raises
  // if that is forbidden too.
  if (job.lowResolutionOnly) PDDocRequirePerm(doc, kPDPermObjDocument, kPDPermOprPrintLow);
  PrintParamsRec params = PRINT_PARAMS_DEFAULTS;
  if (request.params) params = takeSizedRecord(request.params, params);
  job.ocContext = printingOCContext(doc, params.ocContext);
  // Tiling keeps pages as they are, so the landscape setting then stays in force.
  const bool turnsPages = !params.tileMode && (params.autoRotate || params.rotateAndCenter);
  job.printer = openPrinter(request.deviceName, request.outputFile, request.devMode, turnsPages);
  // The client's wish for images matters just for a PostScript printer, since
  // WinPrinterCanPassThrough already refuses the others. The printer must be open by now.
  job.imageMode = job.lowResolutionOnly ||
                  (request.outputMode == kTOVKPrintAsImage && job.printer->capabilities().postScript);

  const int32_t last = PDDocGetNumPages(doc) - 1;
  // One negative bound selects the whole document. Otherwise both are cut to the last page: with
  // 10 pages, 3 to 50 becomes 3 to 9 and 20 to 30 becomes 9 to 9. A reversed range or a document
  // without pages returns false.
  const bool all = request.firstPage < 0 || request.lastPage < 0;
  job.firstPage = all ? 0 : std::min(request.firstPage, last);
  job.lastPage = all ? last : std::min(request.lastPage, last);
  return last >= 0 && job.firstPage <= job.lastPage;
}

bool WinPrinterCanPassThrough(const WinPrintRec& job) {
  return job.printer->capabilities().postScript && !job.imageMode;
}

bool WinCallAbortProc(WinPrintRec& job) {
  if (!job.aborted && job.request.abortProc)
    job.aborted = job.request.abortProc(job.doc, job.request.abortData) != 0;
  return job.aborted;
}

bool modelContains(const WinPrintRec& job, std::string_view text) {
  return job.printer->capabilities().model.find(text) != std::string::npos;
}

Resolution WinChooseRenderResolution(const WinPrintRec& job) {
  const printer::Capabilities& device = job.printer->capabilities();
  int most = std::min(device.xDPI, device.yDPI);
  // A 600 dpi device renders at 300, and a 1440 by 720 dpi one at 360 by 360, since 720 is a
  // multiple of 360. A device whose larger resolution is within the limit keeps its own values,
  // even if they differ.
  if (most > 360) most = most % 360 == 0 ? 360 : 300;
  if (job.lowResolutionOnly) most = 150;
  return std::max(device.xDPI, device.yDPI) > most ? Resolution{most, most}
                                                   : Resolution{device.xDPI, device.yDPI};
}

void printOnPrinter(PDDoc doc, const TOVKPrintParamsRec& request) {
  WinPrintRec job;
  if (!WinPrintOpenDC(doc, request, job)) return;
  if (WinPrinterCanPassThrough(job))
    WinPrintDoc(job);
  else
    WinRasterPrintPages(job);
}

int32_t PDDocPrintPagesToDC(PDDoc doc, const TOVKPrinterContext* context, const TOVKPrintRangeRec* range) {
  return edge([&] {
    constexpr BXErrorCode printingForbidden = 1;
    constexpr int32_t printed = 1;
    const int32_t count = PDDocGetNumPages(doc);
    const int32_t* pages = required(range).pages;
    const int32_t first = pages ? pages[0] : 0, last = pages ? pages[1] : count - 1;
    // Tested before negative values are replaced below: -1 to -1 prints all pages, but 2 to -1
    // returns the page count and prints nothing. A document without pages returns 0.
    if (first >= count || first > last) return count;
    WinPrintRec job;
    job.doc = doc;
    job.firstPage = std::max(first, 0);
    job.lastPage = last < 0 || last >= count ? count - 1 : last;
    job.imageMode = job.lowResolutionOnly = !allows(doc, kPDPermOprPrintHigh);
    require(!job.lowResolutionOnly || allows(doc, kPDPermOprPrintLow), printingForbidden);
    const TOVKPrinterContext device = takeSizedRecord(context);
    // Passes true because WinPageGeometry turns each page to the paper's orientation.
    job.printer = openPrinter(device.deviceName, device.outputFile, device.settings, true);
    PDDocPrintRangeToDC(job);
    return printed;
  });
}

}  // namespace tovk
