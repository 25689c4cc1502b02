/* Prints to a PostScript printer: runs printPages inside the document structure that the printer
 * driver (printer::Printer) writes. */
#include "document/document.h"
#include "printing/fonts/download_context.h"
#include "printing/job/comments.h"
#include "printing/job/params.h"
#include "printing/job/placement.h"
#include "printing/job/print_job.h"
#include "printing/job/print_to_file.h"
#include "printing/printers/printer_job.h"
#include "support/strings.h"

namespace tovk {
namespace {

WinPrintRec& jobOf(PrintClientRec* client) { return *static_cast<WinPrintRec*>(client->clientData); }

/* ---- The callbacks that printPages calls ---- */

/* The `writePrologProc` callback: passes on PostScript that precedes all pages. */
int32_t WinSendSpclPassThrough2(const char* bytes, int32_t count, PrintClientRec* client) {
  jobOf(client).printer->writeHeader({bytes, static_cast<size_t>(count)});
  return count;
}

/* The `writeProc` callback: passes on the PostScript of the pages. */
int32_t WinSendPassThrough(const char* bytes, int32_t count, PrintClientRec* client) {
  jobOf(client).printer->write({bytes, static_cast<size_t>(count)});
  return count;
}

/* Returns the size of the media box after the page's rotation. */
graphics::Rect WinPageSize(PDPage page, PrintClientRec& client) {
  const graphics::Rect box = PSPageMediaBox(page, client);
  return pageRotation(page) % 180 == 0 ? graphics::Rect{0, 0, box.width(), box.height()}
                                       : graphics::Rect{0, 0, box.height(), box.width()};
}

void noteSheet(int32_t, PrintClientRec* client) { jobOf(client).hasSheet = true; }

/* The `pageSetupProc` callback. Selects the paper before the page's `save`, because restoring a paper
 * change would erase the page. */
BXBool WinPageStart(BXStm stm, int32_t pageNumber, PrintClientRec* client) {
  printer::Printer& printer = *jobOf(client).printer;
  if (!jobOf(client).hasSheet && !printer.capabilities().twoSided()) return true;
  jobOf(client).hasSheet = true;
  const AcquiredPDPage page(client->doc, pageNumber);
  if (client->params->setPageSize && !client->params->tileMode) {
    const graphics::Rect size = WinPageSize(page, *client);
    printer.setPaper(size.width(), size.height());
  }
  stm->Flush();
  printer.startPage();
  PSOutput out(stm, client->params->psLevel, false);
  out.print("save\r\n");
  placeOnMedium(out, page, *client);
  return true;
}

/* The `afterPageProc` callback. Ends the `save` that WinPageStart wrote. */
void WinEndPage(BXStm stm, int32_t, BXBool, PrintClientRec* client) {
  if (!std::exchange(jobOf(client).hasSheet, false)) return;
  stm->Flush();
  jobOf(client).printer->write("restore\r\n");
  jobOf(client).printer->endPage();
}

void WinSetClientProcs(PrintClientRec& client) {
  client.writePrologProc = WinSendSpclPassThrough2;
  client.writeProc = WinSendPassThrough;
  client.beginPageProc = noteSheet;
  client.pageSetupProc = WinPageStart;
  client.afterPageProc = WinEndPage;
  client.cancelQueryProc = [](PrintClientRec* self) -> BXBool { return WinCallAbortProc(jobOf(self)); };
  client.fontDownloadQueryProc = PDFontPSCanDownload;
}

/* ---- The parameters ---- */

/* Whether the printer is one of the models on which `setcolorrendering` must be disabled. */
bool mishandlesColorRendering(const WinPrintRec& job) {
  const auto has = [&](const char* text) { return modelContains(job, text); };
  return has("Phaser 740") || (has("Xerox DocuPrint") && (has("N2125") || has("N24") || has("N32")));
}

void takeRequest(PrintParamsRec& params, const WinPrintRec& job) {
  constexpr uint32_t highLevel = 80;
  const TOVKPrintParamsRec& request = job.request;
  params.shrinkToFit = isOn(request.shrinkToFit);
  params.annotMode = params.annotFlagMode = isOn(request.printAnnots);
  params.psLevel = request.psLevel < 1 ? 2 : request.psLevel;
  params.binaryOK = isOn(request.binaryOK);
  params.emitHalftones = params.emitHalftonesAlt = isOn(request.emitHalftones);
  params.reverseOrder = isOn(request.reverseOrder);
  params.compositeFontMode = static_cast<uint16_t>(request.outputMode);
  params.simulateOverprint = isOn(request.simulateOverprint);
  params.flattenerLevel = flattenerLevelOf(request.quality, params.flattenerLevel);
  params.highFlattenerLevel = params.flattenerLevel >= highLevel;
  params.scale *= static_cast<float>(job.printer->settings().scale) / 100;
  params.ocContext = job.ocContext.get();
}

/* Turns off what the driver does itself (DSC comments, `showpage`), and leaves color management to the
 * printer. */
void leaveToPrinter(PrintParamsRec& params, const WinPrintRec& job) {
  params.epsMode = kPDPrintPostScript;
  params.separationsEPS = false;
  params.emitDocStructure = true;
  params.emitDSC = false;
  params.pageSaveRestore = false;
  params.fitToImageable = true;
  params.trueTypeOption = params.psLevel > 1;
  params.rasterResolution = static_cast<uint32_t>(WinChooseRenderResolution(job).x);
  params.crdWorkaround = mishandlesColorRendering(job);
  params.useColorMgmtMethod = true;
  BXstrnzcpy(params.colorMgmtMethod, "Printer/PostScript Color Management", sizeof params.colorMgmtMethod);
  params.colorMgmtValue = static_cast<int32_t>(atoms::DeviceRGB);
}

/* Chooses when fonts are sent, according to how the job is to use the printer's memory. */
void WinAdjustPrintParams(PrintParamsRec& params) {
  constexpr uint32_t smallPrinterMemory = 500000;
  const uint16_t policy = params.useVMPerPage  ? kPDSendAtFirstUse
                          : params.useGlobalVM ? kPDSendInSetup
                                               : kPDSendWithPage;
  params.fontPolicyEmbedded = params.fontPolicyType1 = params.fontPolicyTrueType = params.fontPolicyType0 =
      policy;
  params.procsetPolicy = kPDSendInSetup;
  if (!params.useVMPerPage) return;
  params.useGlobalVM = false;
  params.fontVMBudget = smallPrinterMemory;
}

/* Returns the job's parameters: the client's, changed to suit the request and the printer. */
PrintParamsRec WinPrintSetup(const WinPrintRec& job) {
  PrintParamsRec params = PrintParamsInitDefaults(job.request.params);
  takeRequest(params, job);
  leaveToPrinter(params, job);
  WinAdjustPrintParams(params);
  return params;
}

FlattenerSettingsRec flattenerSettingsFor(const PrintParamsRec& params) {
  FlattenerSettingsRec settings = FLATTENER_SETTINGS_DEFAULTS;
  settings.strokesAsOutlines = true;
  settings.gradientResolution = static_cast<float>(params.gradientResolution);
  settings.rasterResolution = static_cast<float>(params.rasterResolution);
  return settings;
}

/* Returns the printer's paper, with the client's choice of a tile. */
DeviceMediaRec mediaOf(const printer::Printer& printer, const DeviceMediaRec* given) {
  const printer::Paper& paper = printer.capabilities().paper;
  const auto whole = [](double points) { return static_cast<uint32_t>(points + 0.01); };
  DeviceMediaRec media = given ? *given : DeviceMediaRec{};
  media.mediaWidth = static_cast<int32_t>(whole(paper.width));
  media.mediaHeight = static_cast<int32_t>(whole(paper.height));
  media.imageableLeft = whole(paper.printable.x0);
  /* Despite its name, `imageableTop` holds the bottom margin, since y points up in PostScript. */
  media.imageableTop = whole(paper.height - paper.printable.y1);
  media.imageableWidth = whole(paper.printable.width());
  media.imageableHeight = whole(paper.printable.height());
  return media;
}

void WinPrintRun(WinPrintRec& job, PrintClientRec& client) {
  const LibraryFontProcs fontProcs(client);
  job.printer->startDoc(job.request.docName, printer::Printer::Pages::asPostScript,
                        pagesNeedTheirOrder(*client.params));
  auto abort = onFailure([&] { job.printer->abortDoc(); });
  const BXErrorCode pageFailure = printPages(client);
  require(!job.aborted, err::userCanceled);
  job.printer->endDoc([&] { return WinCallAbortProc(job); });
  raiseIf(pageFailure);
}

}  // namespace

void WinPrintDoc(WinPrintRec& job) {
  PrintParamsRec params = WinPrintSetup(job);
  FlattenerSettingsRec flattener = flattenerSettingsFor(params);
  DeviceMediaRec media = mediaOf(*job.printer, params.deviceMedia);
  Vector<PrintPageRange> ranges = {{job.firstPage, job.lastPage, PrintRangeAll}};
  if (params.pageRanges && params.numPageRanges > 0)
    ranges.assign(params.pageRanges, params.pageRanges + params.numPageRanges);
  params.flattenerSettings = &flattener;
  params.deviceMedia = &media;
  params.pageRanges = ranges.data();
  params.numPageRanges = static_cast<int32_t>(ranges.size());

  PrintClientRec client = {.size = sizeof client, .doc = job.doc, .params = &params};
  client.clientData = &job;
  WinSetClientProcs(client);
  WinPrintRun(job, client);
}

}  // namespace tovk
