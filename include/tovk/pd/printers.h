/* Real printers, which TOVKPrintDoc (tovk/pd/printing.h) reaches through libcups.
 *
 *     TOVKPrintParamsRec print = {.size = sizeof print, .deviceName = "office", .docName = "Report",
 *                                 .firstPage = -1, .shrinkToFit = 1};
 *     BXErrorCode error = TOVKPrintDoc(doc, &print);
 *
 * A printer that takes PostScript gets that; any other gets PWG raster. A job is sent when it is complete, so
 * one that is aborted prints nothing.
 *
 * libcups is loaded when the first job needs it, and from then on ignores SIGPIPE in the whole process.
 * Nobody is asked for a password: a printer that wants one refuses the job. */
#ifndef TOVK_PD_PRINTERS_H
#define TOVK_PD_PRINTERS_H

#include "tovk/pd/types.h"

/* Fields that are 0 leave the choice to the printer. */
typedef struct TOVKPrinterSettings {
  uint32_t size; /* sizeof(TOVKPrinterSettings) */
  BXBool landscape;
  BXBool monochrome;  /* raster pages are gray */
  int32_t paperWidth; /* of the upright sheet, in tenths of a millimeter */
  int32_t paperLength;
  int32_t scale; /* percent */
} TOVKPrinterSettings;

/* Plug-ins can also print with selector 274 of the table "CoreTool", which draws each page as large as it
 * fits:
 *
 *     int32_t PDDocPrintPagesToDC(PDDoc doc, const TOVKPrinterContext* context, const TOVKPrintRangeRec*
 * range)
 *
 * It returns 1, or the number of pages when the range holds none, and raises what goes wrong. */
typedef struct TOVKPrinterContext {
  uint32_t size; /* sizeof(TOVKPrinterContext) */
  /* As the fields of TOVKPrintParamsRec; each may be NULL. */
  const char* deviceName;
  const char* outputFile;
  const TOVKPrinterSettings* settings;
} TOVKPrinterContext;

typedef struct TOVKPrintRangeRec {
  uint32_t size;        /* sizeof(TOVKPrintRangeRec) */
  const int32_t* pages; /* the first and the last, from 0; NULL for all */
} TOVKPrintRangeRec;

#endif
