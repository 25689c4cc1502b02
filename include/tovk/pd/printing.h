/* Printing: a document as a PostScript job or an EPS file.
 *
 * TOVKPrintDoc prints in one call:
 *
 *     TOVKPrintParamsRec print = {.size = sizeof print, .printToFile = 1, .outStream = stream};
 *     BXErrorCode error = TOVKPrintDoc(doc, &print);
 *
 * With PDDocPrintPages, the client can take part in every stage of the job through callbacks. */
#ifndef TOVK_PD_PRINTING_H
#define TOVK_PD_PRINTING_H

#include "tovk/pd/fonts.h"
#include "tovk/pd/opi.h"
#include "tovk/pd/print_params.h"
#include "tovk/pd/printers.h"

/* ---- Separations ---- */

/* Values of PrintPlateRec.state. */
enum {
  kPDPlatePrints = 0,
  kPDPlateOmitted = 1,
  kPDPlateToProcess = 2 /* the ink gets no plate, and is mixed from the process inks */
};

enum { kPDMostPlates = 32 };

typedef struct PrintPlateRec {
  BXAtom colorant;
  int8_t processIndex; /* 0 to 3 for Cyan, Magenta, Yellow and Black; -1 for a spot ink */
  uint8_t state;
  BXStm stream; /* receives the plate's output; if NULL, the library leaves the plate out */
  /* The halftone screen, in lines per inch and in degrees. If either is -1, the device's own screen is used.
   */
  float frequency;
  float angle;
} PrintPlateRec;

/* The inks of a job. Unless `plateSetupByClient` is set, the library makes the separations: each plate
 * becomes a grayscale job. Output that differs between plates is written to their streams. Output that
 * they have in common goes to `writeProc`, which must copy it to the stream of every plate that prints. */
typedef struct PrintPlateListRec {
  int32_t count;     /* at most kPDMostPlates */
  BXBool conversion; /* not used */
  PrintPlateRec* plates;
} PrintPlateListRec;

/* ---- Printing with callbacks ---- */

typedef struct PrintClientRec PrintClientRec;
typedef struct PDFontDownloadContextRec* PDFontDownloadContext;
typedef struct PDFontPSInputRun PDFontPSInputRun;
typedef struct PDFontPSOutputRun PDFontPSOutputRun;
typedef struct PDFontPSComponentList PDFontPSComponentList;

/* Takes the next bytes of the job and returns how many it took; fewer than `count` is a write error. */
typedef int32_t (*PrintWriteProc)(const char* bytes, int32_t count, PrintClientRec* client);

/* A callback that is called during a page, after `beginPageProc`, can raise one of these codes to end the job
 * without an error. */
enum {
  kPDPrintRaiseToCancel = 0, /* ends the job as cancelled */
  /* Ends the job normally, with its trailer. `writeProc` and the callbacks for fonts, glyphs and OPI must not
   * raise it: while the library writes the page's content, it is an error like any other. */
  kPDPrintRaiseToStop = 93
};

/* Results of `encodingQueryProc`. It returns 0 to have the font re-encoded as the document says. */
enum {
  kPDFontKeepOwnEncoding = 1,
  kPDFontTranslateCodes = 2 /* map the codes through the table of PDFontAcquireXlateTable */
};

/* A flag for `downloadFontProc`: each glyph may be sent later, when it is first used. */
enum { kPDFontPSIncremental = 0x1 };

/* Zero the record, then set `size`, `doc`, `params` and the callbacks. With `emitDocStructure`, `writeProc`,
 * `downloadFontProc`, `emitGlyphsProc` and `componentFontListProc` are required; all others may be NULL.
 *
 * Callbacks get the job's copy of the record, whose `params` are the job's copy too. They may write
 * PostScript to `stm`, and must not close it. Pages count from 0. */
struct PrintClientRec {
  uint32_t size; /* sizeof(PrintClientRec) */
  PDDoc doc;
  PrintParamsRec* params;

  /* Called before anything is written. */
  void (*beginJobProc)(const PrintPageRange* ranges, int32_t count, BXStm stm, int32_t reserved,
                       PrintClientRec* client);
  /* Called in the document setup. Returns 0 to leave out the procsets, shared resources and metadata. */
  BXBool (*docSetupProc)(const PrintPageRange* ranges, int32_t count, BXStm stm, PrintClientRec* client);
  void (*endDocSetupProc)(BXStm stm, PrintClientRec* client);

  /* The next seven are called for each page. When a copy has an odd number of pages and another copy follows,
   * pageSetupBeginProc, pageSetupProc and afterPageProc are called once more, for a blank sheet. */
  void (*beginPageProc)(int32_t page, PrintClientRec* client);
  void (*pageSetupBeginProc)(BXStm stm, int32_t page, int32_t reserved, PrintClientRec* client);
  /* Positions the page on the medium, instead of the library. Returns 0 to skip the rest of the page setup.
   * Not called when the library makes separations: it then positions the pages itself. */
  BXBool (*pageSetupProc)(BXStm stm, int32_t page, PrintClientRec* client);
  void (*pageSetupEndProc)(BXStm stm, int32_t page, PrintClientRec* client);
  /* Called after the page's content, before showpage. */
  void (*endPageContentProc)(BXStm stm, int32_t page, PrintClientRec* client);
  /* Writes the page's content, instead of the library. */
  void (*printPageProc)(BXStm stm, int32_t page, PDPage pdPage, PrintClientRec* client);
  void (*afterPageProc)(BXStm stm, int32_t page, BXBool isLast, PrintClientRec* client);
  /* Called before the trailer is written. Not called if the job was cancelled. */
  void (*endJobProc)(BXStm stm, PrintClientRec* client);

  /* Says how to encode a simple font that the printer has, or that the client has sent by itself. */
  int16_t (*encodingQueryProc)(PDFont font, PrintClientRec* client);
  void* reserved1;
  /* Called before and after the download of a font. */
  void (*fontResourceBeginProc)(BXStm stm, PDFont font, PrintClientRec* client);
  void (*fontResourceEndProc)(BXStm stm, PDFont font, PrintClientRec* client);
  /* Called before and after a font is re-encoded. Re-encoding defines the font under the name by which
   * pages select it, such as /N12 for object 12. `encodingBeginProc` returns 0 if the library must not
   * write it. */
  BXBool (*encodingBeginProc)(BXStm stm, PDFont font, PrintClientRec* client);
  void (*encodingEndProc)(BXStm stm, PDFont font, PrintClientRec* client);
  /* Called before and after the definition of a resource that is not a font. `name` is always empty. */
  void (*resourceBeginProc)(BXStm stm, BXAtom category, const char* name, KelObj resource,
                            PrintClientRec* client);
  void (*resourceEndProc)(BXStm stm, BXAtom category, const char* name, KelObj resource,
                          PrintClientRec* client);

  /* Called before each page and during long operations. Returns nonzero to cancel the job. */
  BXBool (*cancelQueryProc)(PrintClientRec* client);
  /* Called once if the job was cancelled, unless `progressProc` cancelled it by a value other than 1. */
  void (*cancelledProc)(PrintClientRec* client);

  PrintWriteProc writeProc;
  PrintWriteProc writePrologProc; /* takes the prolog and the setup in place of writeProc */
  /* Writes the procset with the number `id`, instead of the library. */
  void (*procsetProc)(BXStm stm, int32_t id, PrintClientRec* client);

  /* Returns 0 for a font that is not to be downloaded. */
  BXBool (*fontDownloadQueryProc)(PDFont font, PrintClientRec* client);
  /* Downloads a font, usually by calling PDFontStreamPS. A font that the client writes itself must be
   * defined under its BaseFont, without a subset tag. Returns 0 when it fails: kBXErrFontDownloadFailed is
   * then noted on the document. */
  BXBool (*downloadFontProc)(BXStm stm, PDFont font, PrintClientRec* client, uint32_t flags);
  /* Forgets a downloaded font and, if `emit` is set, undefines it in the printer. If NULL, the library
   * does both. */
  BXBool (*releaseFontProc)(BXStm stm, PDFont font, BXBool emit, PrintClientRec* client);
  /* Called for each font of the printed pages, before the procsets are written. */
  void (*fontSetupProc)(BXStm stm, PDFont font, PrintClientRec* client);
  /* These three are usually PDFontPSEmitGlyphsIncr, PDFontPSGetComponentFontList and
   * PDFontPSFlushIncrGlyphList (tovk/pd/font_download.h). If `emitGlyphsProc` returns 0, the job fails with
   * kBXErrFontDownloadFailed. The exception is a font that PDFontPSEmitGlyphsIncr has found damaged: its text
   * is printed as outlines. */
  BXBool (*emitGlyphsProc)(BXStm stm, PDFont font, const PDFontPSInputRun* input, PDFontPSOutputRun* output,
                           uint32_t* consumed, uint32_t* written, uint32_t* positionsWritten,
                           uint16_t* component, PrintClientRec* client);
  void (*componentFontListProc)(PDFont font, PDFontPSComponentList* list, PrintClientRec* client);
  void (*flushGlyphListProc)(BXStm stm, PrintClientRec* client);

  /* Called for each image or form with an OPI dictionary. Returns nonzero if it has dealt with the object:
   * the library then writes no OPI comments, and leaves out a form, but still paints an image. `info` is
   * valid during the call. */
  BXBool (*opiProc)(const PDOPIInfo* info, BXStm stm, void* clientData);
  void* reserved2[2];

  void* clientData;
  PDFontDownloadContext fontDownloadContext; /* from PDFontDownloadContextCreate */
  uint32_t printerMemory;                    /* bytes that the last font operation took in the printer */

  /* Called before each page and after the last one. `position` counts the pages of one copy from 1, up to
   * `count`, and `percent` runs from 0 to 100 in each copy. While a page is flattened, `position` and `count`
   * are -1 and `percent` runs from 0 to 1. Returns nonzero to cancel. */
  BXBool (*progressProc)(int32_t position, int32_t count, float percent, uintptr_t reserved1,
                         uintptr_t reserved2, void* progressData);
  void* progressData;
  /* Fills the empty text with the date that kPDMarkPageInfo prints. */
  void (*pageInfoDateProc)(BXText text);
  PrintPlateListRec* plateList;
  /* Returns the size of the medium in points. If NULL, the size of the page's media box is used. */
  void (*mediaSizeProc)(PrintClientRec* client, BXFixed* height, BXFixed* width);
};

/* Writes one job. A cancelled job returns normally too: its output stops where it was, and `cancelledProc` is
 * called instead of `endJobProc`. Writes nothing when no page lies in the ranges. Raises kBXErrBadParameter
 * for a record that is not complete, kBXErrNotPermitted, kBXErrWriteError, and whatever the client's
 * callbacks raise. A page that is too complex is printed as far as it was drawn. The job goes on, and raises
 * kBXErrDrawingFailed when it is complete. */
TOVK_API void PDDocPrintPages(PrintClientRec* client);

/* ---- In one call ---- */

/* A value of `outputMode`: each page is sent as an image, even to a PostScript printer. The job is then PWG
 * raster, or PostScript if the printer takes nothing else. `outputFile` receives the same. */
enum { kTOVKPrintAsImage = 2 };

typedef struct TOVKPrintParamsRec {
  uint32_t size;        /* sizeof(TOVKPrintParamsRec) */
  uint32_t printToFile; /* write to outStream, and not to a printer */
  /* The settings of a PostScript job; NULL means the defaults. Of these, only `ocContext` counts for pages
   * that are sent to a printer as raster or as images, and not even `pageRanges`. With `printToFile`,
   * `fontNameOption` and `usePageMatrix` have no effect. */
  PrintParamsRec* params;
  BXStm outStream;     /* receives the job, and is not closed */
  uint16_t pageWidth;  /* the medium's width in points, unless params->setPageSize; 0 means 612 */
  uint16_t pageHeight; /* the medium's height in points; 0 means 792 */
  int32_t numResidentFonts;
  const char* const* residentFonts; /* names of fonts that the printer has */
  uint32_t reserved1;

  /* The remaining fields are for printers. With `printToFile`, only `quality` is used. On a printer,
   * shrinkToFit, printAnnots, psLevel, binaryOK, emitHalftones, reverseOrder, outputMode and
   * simulateOverprint replace the settings of `params`, even if they are 0. */
  const char* docName; /* the job's title */
  /* A file that receives the job instead of the printer, or NULL. It is replaced when the job is complete. */
  const char* outputFile;
  /* A queue, or an ipp:// or ipps:// address. NULL means the default queue. If `outputFile` is set, NULL
   * means a PostScript printer with Letter paper, and no print server is contacted. */
  const char* deviceName;
  const char* driverName;             /* not used on this platform */
  const char* portName;               /* not used on this platform */
  const TOVKPrinterSettings* devMode; /* NULL: the printer's defaults */
  /* The first and the last page to print, counted from 0. If either is negative, all pages are printed. A
   * number beyond the document stands for its last page. If the last page comes before the first, nothing is
   * printed, and that is no error. A PostScript job prints the ranges in `params` instead, if there are any.
   */
  int32_t firstPage;
  int32_t lastPage;
  uint32_t shrinkToFit;
  uint32_t printAnnots;
  int32_t psLevel;
  uint32_t reserved2;
  uint32_t binaryOK;
  uint32_t emitHalftones;
  uint32_t reverseOrder;
  int32_t outputMode; /* kTOVKPrintAsImage, or a value for params->compositeFontMode */
  /* How pages with transparency are flattened: from 1 (more becomes images) to 5 (more stays vectors). 0
   * means params->flattenerLevel. */
  int32_t quality;
  uint32_t simulateOverprint;
  /* Called while pages are printed, and every second while the printer is slow to take the job. Returns
   * nonzero to cancel. */
  BXBool (*abortProc)(PDDoc doc, void* abortData);
  void* abortData;
  uint32_t reserved3;
} TOVKPrintParamsRec;

/* Prints the document. Never raises: returns the first error, or 0. Among them are kBXErrNotPermitted,
 * kBXErrNoSuchPrinter, kBXErrNoPrintingSystem, kBXErrUserCanceled, and kBXErrWriteError when the printer
 * refuses the job or does not confirm it. A document that allows only low quality is sent to a printer as
 * images of 150 dots per inch; with `printToFile`, the result is kBXErrNotPermitted. With `printToFile` and
 * ranges that hold no page, it is kBXErrBadParameter. */
TOVK_API BXErrorCode TOVKPrintDoc(PDDoc doc, TOVKPrintParamsRec* print);

/* Prints to a PostScript or EPS file, which is created or replaced when the job is complete. `path` must be a
 * path of the temporary file system (BXGetTempFileSys), and stays the caller's. NULL `params` mean the
 * defaults. Raises what TOVKPrintDoc would return, and the errors of the file system. After
 * kBXErrDrawingFailed the new file is there, after all others the old one. */
TOVK_API void TOVKPrintDocToFile(PDDoc doc, BXPathName path, PrintParamsRec* params);

/* Registers an external print client for the whole process, from any thread. The library only stores the
 * two arguments, and never calls the procedure. A NULL procedure is ignored. Raises kBXErrOutOfMemory. */
TOVK_API void ExtPrintAddClient(BXProcedure procedure, void* clientData);

#endif
