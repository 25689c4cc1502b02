/* A job for a real printer: what TOVKPrintDoc keeps while it prints one, by PostScript or as raster pages. */
#pragma once

#include "optional_content/visibility.h"
#include "platform/printer/printer.h"
#include "tovk/pd/printing.h"

namespace tovk {

struct WinPrintRec {
  PDDoc doc = nullptr;
  TOVKPrintParamsRec request = {};
  OCContextHolder ocContext; /* with the changes for printing */
  std::unique_ptr<printer::Printer> printer;
  int32_t firstPage = 0; /* from 0, like lastPage */
  int32_t lastPage = -1;
  bool lowResolutionOnly = false; /* the document allows no better */
  bool imageMode = false;         /* pages are drawn here, and the printer gets only pixels */
  bool aborted = false;
};

/* Opens the printer. Returns false when the range holds no page. Raises err::notPermitted. */
bool WinPrintOpenDC(PDDoc doc, const TOVKPrintParamsRec& request, WinPrintRec& job);
bool WinPrinterCanPassThrough(const WinPrintRec& job);
/* Asks the client's procedure. Once it has said yes, the job stays aborted. */
bool WinCallAbortProc(WinPrintRec& job);
bool modelContains(const WinPrintRec& job, std::string_view text);

struct Resolution {
  int x, y; /* dots per inch */
};
/* The resolution at which the library renders pages for this printer. */
Resolution WinChooseRenderResolution(const WinPrintRec& job);

/* Each prints the job and ends the document. They raise the first error, err::userCanceled after an abort. */
void WinPrintDoc(WinPrintRec& job);
void WinRasterPrintPages(WinPrintRec& job);

/* The printer's path of TOVKPrintDoc. */
void printOnPrinter(PDDoc doc, const TOVKPrintParamsRec& request);

/* Plug-ins reach it through a table, so it has C linkage. See tovk/pd/printers.h. */
extern "C" int32_t PDDocPrintPagesToDC(PDDoc doc, const TOVKPrinterContext* context,
                                       const TOVKPrintRangeRec* range);

}  // namespace tovk
