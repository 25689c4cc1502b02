/* Real printers, which TOVKPrintDoc (tovk/pd/printing.h) reaches through libcups.
 *
 *     TOVKPrintParamsRec print = {.size = sizeof print, .deviceName = "office", .docName = "Report",
 *                                 .firstPage = -1, .shrinkToFit = 1};
 *     BXErrorCode error = TOVKPrintDoc(doc, &print);
 *
 * A printer that accepts PostScript is sent PostScript; any other printer is sent PWG raster. One that
 * accepts neither needs a print queue, and refuses jobs sent to its address (kBXErrWriteError). A job is sent
 * when it is complete, so an aborted job prints nothing. Two-sided printing, the tray and other such options
 * are as the user has set up the queue (see lpoptions), or else as the printer has them by default. How pages
 * are turned and scaled, and the number of copies, are up to the client alone. A `deviceName` such as
 * "office/draft" takes the options of that instance of the queue.
 *
 * libcups is loaded when the first job needs it, and from then on ignores SIGPIPE in the whole process.
 * The library never asks for a password, so a printer that requires one refuses the job. */
#ifndef TOVK_PD_PRINTERS_H
#define TOVK_PD_PRINTERS_H

#include "tovk/pd/types.h"

/* A field that is 0 has its default: portrait orientation, and the printer's own colors and paper. */
typedef struct TOVKPrinterSettings {
  uint32_t size;      /* sizeof(TOVKPrinterSettings) */
  BXBool landscape;   /* without effect if pages are turned to fit the paper (autoRotate) */
  BXBool monochrome;  /* raster pages are gray */
  int32_t paperWidth; /* width and length in portrait orientation, in tenths of a millimeter */
  int32_t paperLength;
  int32_t scale; /* percent; 0 means 100 */
} TOVKPrinterSettings;

/* Plug-ins can also print with selector 274 of the table "CoreTool", which scales each page to fit the paper:
 *
 *     int32_t PDDocPrintPagesToDC(PDDoc doc, const TOVKPrinterContext* context,
 *                                 const TOVKPrintRangeRec* range)
 *
 * That function returns 1, or the document's page count if the range has no pages. It raises any error. */
typedef struct TOVKPrinterContext {
  uint32_t size; /* sizeof(TOVKPrinterContext) */
  /* These have the meaning of deviceName, outputFile and devMode in TOVKPrintParamsRec. Each may be NULL. */
  const char* deviceName;
  const char* outputFile;
  const TOVKPrinterSettings* settings;
} TOVKPrinterContext;

typedef struct TOVKPrintRangeRec {
  uint32_t size;        /* sizeof(TOVKPrintRangeRec) */
  const int32_t* pages; /* the first and the last page, counted from 0; NULL for all pages */
} TOVKPrintRangeRec;

#endif
