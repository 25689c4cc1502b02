/* Prints one page of a job, from the client's `beginPageProc` to the page trailer. */
#include "document/document.h"
#include "printing/job/print_job.h"
#include "printing/pages/page.h"
#include "support/notifications.h"

namespace tovk {
namespace {

/* Writes the page content. Returns the error that interrupted it, or 0. If the job was cancelled, or the
 * low 16 bits of the raised code are 0, sets `cancelled` and returns 0. */
BXErrorCode emitMarks(PrintJob& job, int32_t pageNumber) {
  BXNotifyDocWillPrintPage(job.doc(), pageNumber, job.stm());
  const std::optional<BXErrorCode> error = raisedBy([&] { PrintPageWithFlattener(job); });
  if (error && (job.cancelled || (*error & 0xFFFF) == 0)) {
    job.cancelled = 1;
    return 0;
  }
  BXNotifyDocDidPrintPage(job.doc(), pageNumber, job.stm(), error.value_or(0));
  return error.value_or(0);
}

void PrintJobEndPage(PrintJob& job, int32_t pageNumber) {
  PSOutput& out = job.out;
  const PrintParamsRec& params = job.params;
  job.fonts.PrintJobReleasePageFonts();
  job.levels.PopScope();
  if (job.client.endPageContentProc) job.client.endPageContentProc(job.stm(), pageNumber, &job.client);
  /* `showpage` comes last: it resets the matrix, which a print queue may have scaled before the `gsave`. */
  if (params.pageSaveRestore && !params.epsMode) out.print("userdict /pgsave get restore\n");
  if (params.emitDSC && !params.epsMode) out.print("grestore\r\n");
  if (params.pageSaveRestore && !params.epsMode) out.print("showpage\n");
  for (CPDRes* node : job.resources.ofPage(pageNumber))
    if ((params.reverseOrder ? node->firstUser : node->lastUser) == pageNumber)
      PSReleasePageResource(job, *node);
  if (job.xmpState == XMPState::contentOpen) {
    out.print("[/EMC PDFMark5\n");
    job.xmpState = XMPState::contentClosed;
  }
  if (params.emitPDFVars) out.print("PDFVars/TermAll get exec end end\n");
  if (params.emitDSC) out.print("%%%%PageTrailer\n");
  BXNotifyPSEmitPageTrailer(job.doc(), pageNumber, job.stm());
  job.stream->Flush();
}

/* Returns the error from writing the page content, or 0. It is returned, not raised, so that it cannot be
 * mistaken for kPDPrintRaiseToStop or kPDPrintRaiseToCancel. */
BXErrorCode emitPage(PrintJob& job, int32_t pageNumber, bool isLast) {
  PrintClientRec& client = job.client;
  PSPageSetupBegin(job, pageNumber);
  BXErrorCode error = 0;
  if (client.printPageProc)
    client.printPageProc(job.stm(), pageNumber, job.page, &client);
  else if (job.params.emitDocStructure)
    error = emitMarks(job, pageNumber);
  if (error || job.cancelled) return error;
  if (job.params.emitDocStructure) PrintJobEndPage(job, pageNumber);
  if (client.afterPageProc) client.afterPageProc(job.stm(), pageNumber, isLast, &client);
  return 0;
}

}  // namespace

void PrintJobEmitPage(PrintJob& job, int32_t pageNumber, bool isLast) {
  if (job.askCancel()) return;
  if (job.client.beginPageProc) job.client.beginPageProc(pageNumber, &job.client);
  const AcquiredPDPage page(job.doc(), pageNumber);
  const float scale = job.params.scale;
  auto leavePage = onExit([&] {
    job.params.scale = scale;
    job.content = nullptr;
    job.page = nullptr;
  });
  job.page = page;
  if (job.params.tileMode) job.params.scale = 100;

  BXErrorCode marksError = 0;
  const std::optional<BXErrorCode> error = raisedBy([&] { marksError = emitPage(job, pageNumber, isLast); });
  raiseIf(marksError);
  if (error == kPDPrintRaiseToStop)
    job.stopped = true;
  else if (error == kPDPrintRaiseToCancel || (error && job.cancelled))
    job.cancelled = 1;
  else if (error)
    BXRaise(*error);
}

}  // namespace tovk
