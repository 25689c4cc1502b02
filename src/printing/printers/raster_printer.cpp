/* Printing without generating PostScript: each page is drawn on the printer driver's port. */
#include "document/document.h"
#include "printing/job/params.h"
#include "printing/printers/raster_page.h"
#include "support/files/file.h"
#include "support/notifications.h"
#include "tovk/pd/drawing.h"

namespace tovk {
namespace {

/* Whether the printer is of a make in which the fonts embedded in a document must not be installed. */
bool WinXeroxQuirk(const WinPrintRec& job) { return modelContains(job, "Xerox"); }

RasterPageOptions optionsOf(const WinPrintRec& job) {
  const TOVKPrintParamsRec& request = job.request;
  RasterPageOptions options;
  options.fit = isOn(request.shrinkToFit) ? PageFit::shrink : PageFit::keepSize;
  options.flags = kPDDrawForPrinting;
  if (isOn(request.printAnnots)) options.flags |= kPDDrawAnnotations | kPDDrawPrinterMarks;
  if (isOn(request.simulateOverprint)) options.flags |= kPDDrawOverprintPreview;
  if (WinXeroxQuirk(job)) options.flags |= kPDDrawNoEmbeddedFonts;
  options.quality = request.quality;
  return options;
}

/* Returns the error from rendering the page, or 0. Printer errors are raised. */
BXErrorCode WinRasterPrintPage(WinPrintRec& job, int32_t number) {
  if (job.doc->file && BXFileGetStatus(job.doc->file) & fileTransferStopped) return 0;
  job.printer->startPage();
  BXNotifyDocWillPrintPage(job.doc, number, nullptr);
  AcquiredPDPage page;
  BXErrorCode error = attempt([&] {
    PDDocReadAheadPages(job.doc, number, 1);
    WinRenderPage(job, page.Acquire(job.doc, number), optionsOf(job));
  });
  bool isWhole = true;
  const BXErrorCode printerError = job.aborted ? 0 : attempt([&] { isWhole = job.printer->endPage(); });
  if (!isWhole && !error) error = err::drawingFailed;
  BXNotifyDocDidPrintPage(job.doc, number, nullptr, error ? error : printerError);
  raiseIf(printerError);
  return error;
}

}  // namespace

void WinRasterPrintPages(WinPrintRec& job) {
  const bool reversed = isOn(job.request.reverseOrder);
  job.printer->startDoc(job.request.docName, printer::Printer::Pages::asMarks);
  auto abort = onFailure([&] { job.printer->abortDoc(); });
  BXErrorCode firstError = 0; /* the remaining pages still print after one fails */
  for (int32_t done = 0; done <= job.lastPage - job.firstPage && !WinCallAbortProc(job); ++done) {
    const BXErrorCode error = WinRasterPrintPage(job, reversed ? job.lastPage - done : job.firstPage + done);
    if (!firstError) firstError = error;
  }
  require(!job.aborted, err::userCanceled);
  job.printer->endDoc([&] { return WinCallAbortProc(job); });
  raiseIf(firstError);
}

}  // namespace tovk
