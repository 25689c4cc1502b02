/* The state of a TOVKPrintDoc job on a physical printer, sent either as PostScript or as raster pages. */
#pragma once

#include "optional_content/contexts/visibility.h"
#include "platform/printer/printer.h"
#include "tovk/pd/printing.h"

namespace tovk {

struct WinPrintRec {
  PDDoc doc = nullptr;
  TOVKPrintParamsRec request = {};
  OCContextHolder ocContext; /* the optional content states, with the Print usage applied */
  std::unique_ptr<printer::Printer> printer;
  int32_t firstPage = 0; /* 0-based, like lastPage */
  int32_t lastPage = -1;
  bool lowResolutionOnly = false; /* the document's permissions forbid high-quality printing */
  bool imageMode = false;         /* pages are rasterized on the host and sent as images */
  bool aborted = false;
  /* In a PostScript job, whether a sheet is being printed. False for the blank sheet that is offered after a
   * copy with an odd number of pages, unless the printer prints on both sides. */
  bool hasSheet = false;
};

/* Opens the printer and fills in `job`. Returns false if the requested page range is empty. Raises
 * err::notPermitted if the document may not be printed. */
bool WinPrintOpenDC(PDDoc doc, const TOVKPrintParamsRec& request, WinPrintRec& job);
bool WinPrinterCanPassThrough(const WinPrintRec& job);
/* Calls the client's `abortProc` and returns whether the job is aborted. Once true, it stays true. */
bool WinCallAbortProc(WinPrintRec& job);
bool modelContains(const WinPrintRec& job, std::string_view text);

struct Resolution {
  int x, y; /* dots per inch */
};
/* The resolution at which the library renders pages for this printer. */
Resolution WinChooseRenderResolution(const WinPrintRec& job);

/* These two print the job, WinPrintDoc as PostScript and WinRasterPrintPages as raster pages, and end the
 * printer's document. Both raise the first error, or err::userCanceled after an abort. */
void WinPrintDoc(WinPrintRec& job);
void WinRasterPrintPages(WinPrintRec& job);

/* Implements TOVKPrintDoc for a printer, as opposed to a file. */
void printOnPrinter(PDDoc doc, const TOVKPrintParamsRec& request);

/* Has C linkage because plug-ins call it through an HFT. Documented in tovk/pd/printers.h. */
extern "C" int32_t PDDocPrintPagesToDC(PDDoc doc, const TOVKPrinterContext* context,
                                       const TOVKPrintRangeRec* range);

}  // namespace tovk
