/* Printing: a document as a PostScript job or an EPS file.
 *
 * TOVKPrintDoc does it in one call:
 *
 *     TOVKPrintParamsRec print = {.size = sizeof print, .printToFile = 1, .outStream = stream};
 *     BXErrorCode error = TOVKPrintDoc(doc, &print);
 *
 * PDDocPrintPages is the long way, on which the client takes part in every stage of the job. */
#ifndef TOVK_PD_PRINTING_H
#define TOVK_PD_PRINTING_H

#include "tovk/pd/fonts.h"
#include "tovk/pd/opi.h"
#include "tovk/pd/print_params.h"
#include "tovk/pd/printers.h"

/* ---- Separations ---- */

enum { /* PrintPlateRec.state */
       kPDPlatePrints = 0,
       kPDPlateOmitted = 1,
       kPDPlateToProcess = 2 /* its ink is mixed from the process inks */
};

enum { kPDMostPlates = 32 };

typedef struct PrintPlateRec {
  BXAtom colorant;
  int8_t processIndex; /* 0 to 3 for Cyan, Magenta, Yellow and Black; -1 for a spot ink */
  uint8_t state;
  BXStm stream;    /* the client's; NULL omits the plate where the host separates */
  float frequency; /* of its screen, in lines per inch; -1 for the device's */
  float angle;     /* in degrees; -1 for the device's */
} PrintPlateRec;

/* The inks of a job. Unless `plateSetupByClient` is set the host separates: each plate becomes a gray job of
 * its own. What differs between plates is written to their streams. What they have in common goes to
 * `writeProc`, which must copy it to the stream of every plate that prints. */
typedef struct PrintPlateListRec {
  int32_t count;     /* at most kPDMostPlates */
  BXBool conversion; /* some plate has the state kPDPlateToProcess */
  PrintPlateRec* plates;
} PrintPlateListRec;

/* ---- The long way ---- */

typedef struct PrintClientRec PrintClientRec;
typedef struct PDFontDownloadContextRec* PDFontDownloadContext;
typedef struct PDFontPSInputRun PDFontPSInputRun;
typedef struct PDFontPSOutputRun PDFontPSOutputRun;
typedef struct PDFontPSComponentList PDFontPSComponentList;

/* Takes the next bytes of the job and returns how many it took; fewer than `count` is a write error. */
typedef int32_t (*PrintWriteProc)(const char* bytes, int32_t count, PrintClientRec* client);

/* Errors with which a procedure that is called for a page can end the job quietly. */
enum {
  kPDPrintRaiseToCancel = 0, /* as a cancel */
  kPDPrintRaiseToStop = 93   /* as after the last page, with the trailer */
};

enum { /* what `encodingQueryProc` may return, besides 0 for the document's encoding */
       kPDFontKeepOwnEncoding = 1,
       kPDFontTranslateCodes = 2 /* by the table of PDFontAcquireXlateTable */
};

enum { kPDFontPSIncremental = 0x1 }; /* for `downloadFontProc`: the glyphs may follow as they are used */

/* Zero the record, then set `size`, `doc`, `params` and the procedures. With `emitDocStructure`, `writeProc`,
 * `downloadFontProc`, `emitGlyphsProc` and `componentFontListProc` are required; all others may be NULL.
 *
 * Procedures get the job's copy of the record, whose `params` are the job's copy too. They may write
 * PostScript to `stm`, and must not close it. Pages count from 0. */
struct PrintClientRec {
  uint32_t size; /* sizeof(PrintClientRec) */
  PDDoc doc;
  PrintParamsRec* params;

  /* Before anything is written. */
  void (*beginJobProc)(const PrintPageRange* ranges, int32_t count, BXStm stm, int32_t reserved,
                       PrintClientRec* client);
  /* Returns 0 to leave out the procsets, shared resources and metadata. */
  BXBool (*docSetupProc)(const PrintPageRange* ranges, int32_t count, BXStm stm, PrintClientRec* client);
  void (*endDocSetupProc)(BXStm stm, PrintClientRec* client);

  /* For each page, in this order. When a copy has an odd number of pages and another follows,
   * pageSetupBeginProc, pageSetupProc and afterPageProc are called once more, for a blank sheet. */
  void (*beginPageProc)(int32_t page, PrintClientRec* client);
  void (*pageSetupBeginProc)(BXStm stm, int32_t page, int32_t reserved, PrintClientRec* client);
  /* Places the page, which the library then does not. Returns 0 to end the page's setup here. */
  BXBool (*pageSetupProc)(BXStm stm, int32_t page, PrintClientRec* client);
  void (*pageSetupEndProc)(BXStm stm, int32_t page, PrintClientRec* client);
  /* After the page's marks, before showpage. */
  void (*endPageContentProc)(BXStm stm, int32_t page, PrintClientRec* client);
  /* Writes the page's marks in place of the library. */
  void (*printPageProc)(BXStm stm, int32_t page, PDPage pdPage, PrintClientRec* client);
  void (*afterPageProc)(BXStm stm, int32_t page, BXBool isLast, PrintClientRec* client);
  /* Before the trailer; not after a cancel. */
  void (*endJobProc)(BXStm stm, PrintClientRec* client);

  /* Asked for each simple font that the printer has, or that the client has sent by itself. */
  int16_t (*encodingQueryProc)(PDFont font, PrintClientRec* client);
  void* reserved1;
  /* Around the download of a font. */
  void (*fontResourceBeginProc)(BXStm stm, PDFont font, PrintClientRec* client);
  void (*fontResourceEndProc)(BXStm stm, PDFont font, PrintClientRec* client);
  /* Around the encoding, which defines the font under the name by which pages select it, such as /N12 for
   * object 12. The first returns 0 when the library is not to write that. */
  BXBool (*encodingBeginProc)(BXStm stm, PDFont font, PrintClientRec* client);
  void (*encodingEndProc)(BXStm stm, PDFont font, PrintClientRec* client);
  /* Around the definition of any other resource. `name` is empty. */
  void (*resourceBeginProc)(BXStm stm, BXAtom category, const char* name, KelObj resource,
                            PrintClientRec* client);
  void (*resourceEndProc)(BXStm stm, BXAtom category, const char* name, KelObj resource,
                          PrintClientRec* client);

  /* Asked before each page and during long work; returns nonzero to cancel. */
  BXBool (*cancelQueryProc)(PrintClientRec* client);
  void (*cancelledProc)(PrintClientRec* client);

  PrintWriteProc writeProc;
  PrintWriteProc writePrologProc; /* takes the prolog and the setup in place of writeProc */
  /* Writes a procset in place of the library. */
  void (*procsetProc)(BXStm stm, int32_t id, PrintClientRec* client);

  /* Returns 0 for a font that is not to be downloaded. */
  BXBool (*fontDownloadQueryProc)(PDFont font, PrintClientRec* client);
  /* Usually calls PDFontStreamPS. A font that the client writes itself must be defined under its BaseFont,
   * without a subset tag. Returns 0 when it fails: kBXErrFontDownloadFailed is then noted on the document. */
  BXBool (*downloadFontProc)(BXStm stm, PDFont font, PrintClientRec* client, uint32_t flags);
  /* Forgets a downloaded font, and with `emit` undefines it. NULL: the library's own. */
  BXBool (*releaseFontProc)(BXStm stm, PDFont font, BXBool emit, PrintClientRec* client);
  /* For each font of the document, before the procsets. */
  void (*fontSetupProc)(BXStm stm, PDFont font, PrintClientRec* client);
  /* Usually PDFontPSEmitGlyphsIncr, PDFontPSGetComponentFontList and PDFontPSFlushIncrGlyphList. */
  BXBool (*emitGlyphsProc)(BXStm stm, PDFont font, const PDFontPSInputRun* input, PDFontPSOutputRun* output,
                           uint32_t* consumed, uint32_t* written, uint32_t* positionsWritten,
                           uint16_t* component, PrintClientRec* client);
  void (*componentFontListProc)(PDFont font, PDFontPSComponentList* list, PrintClientRec* client);
  void (*flushGlyphListProc)(BXStm stm, PrintClientRec* client);

  /* Asked for each image or form with an OPI dictionary; returns nonzero when no comments are to be written
   * for it. `info` is valid during the call. */
  BXBool (*opiProc)(const PDOPIInfo* info, BXStm stm, void* clientData);
  void* reserved2[2];

  void* clientData;
  PDFontDownloadContext fontDownloadContext; /* of PDFontDownloadContextCreate */
  uint32_t printerMemory;                    /* bytes that the last font operation took in the printer */

  /* Before each page, with its position from 1, and at the end. While a page is flattened, position and count
   * are -1 and `percent` runs from 0 to 1. Returns nonzero to cancel. */
  BXBool (*progressProc)(int32_t position, int32_t count, float percent, uintptr_t reserved1,
                         uintptr_t reserved2, void* progressData);
  void* progressData;
  /* Fills the empty text with the date that kPDMarkPageInfo prints. */
  void (*pageInfoDateProc)(BXText text);
  PrintPlateListRec* plateList;
  /* The size of the medium in points, in place of the page's media box. */
  void (*mediaSizeProc)(PrintClientRec* client, BXFixed* height, BXFixed* width);
};

/* Writes one job. Returns normally when it was cancelled, and writes nothing when no page lies in the ranges.
 * Raises kBXErrBadParameter for a record that is not complete, kBXErrNotPermitted, kBXErrWriteError, and
 * whatever the client's procedures raise. */
TOVK_API void PDDocPrintPages(PrintClientRec* client);

/* ---- In one call ---- */

enum { kTOVKPrintAsImage = 2 }; /* outputMode */

typedef struct TOVKPrintParamsRec {
  uint32_t size;          /* sizeof(TOVKPrintParamsRec) */
  uint32_t printToFile;   /* write to outStream, and not to a printer */
  PrintParamsRec* params; /* NULL: the defaults */
  BXStm outStream;        /* stays open */
  uint16_t pageWidth;     /* of the medium in points, unless params->setPageSize; 0 becomes 612 */
  uint16_t pageHeight;    /* 0 becomes 792 */
  int32_t numResidentFonts;
  const char* const* residentFonts; /* names of fonts that the printer has */
  uint32_t reserved1;

  /* Of the following, a file only takes `quality`. */
  const char* docName;    /* the job's title */
  const char* outputFile; /* takes what the printer would get; NULL to print */
  /* A queue, or an ipp:// or ipps:// address. NULL is the default queue; with an outputFile it is a
   * PostScript printer with Letter paper, and no server is asked. */
  const char* deviceName;
  const char* driverName;             /* not used on this platform */
  const char* portName;               /* not used either */
  const TOVKPrinterSettings* devMode; /* NULL: the printer's defaults */
  int32_t firstPage;                  /* from 0; below 0 all pages */
  int32_t lastPage;
  uint32_t shrinkToFit;
  uint32_t printAnnots;
  int32_t psLevel;
  uint32_t reserved2;
  uint32_t binaryOK;
  uint32_t emitHalftones;
  uint32_t reverseOrder;
  int32_t outputMode; /* kTOVKPrintAsImage: pixels on any printer; else the compositeFontMode */
  int32_t quality;    /* 1 to 5, in place of params->flattenerLevel */
  uint32_t simulateOverprint;
  BXBool (*abortProc)(PDDoc doc, void* abortData); /* returns nonzero to cancel */
  void* abortData;
  uint32_t reserved3;
} TOVKPrintParamsRec;

/* Prints the document. Never raises: returns the first error, or 0. Among them are kBXErrNotPermitted,
 * kBXErrNoSuchPrinter, kBXErrNoPrintingSystem, kBXErrWriteError when the printer refuses the job, and
 * kBXErrUserCanceled. A document that allows only low quality is printed as images of 150 dots per inch. */
TOVK_API BXErrorCode TOVKPrintDoc(PDDoc doc, TOVKPrintParamsRec* print);

/* Prints to a PostScript or EPS file, which is created or overwritten. `path` belongs to the temporary file
 * system and stays the caller's; NULL `params` are the defaults. Raises what TOVKPrintDoc would return, and
 * the errors of the file system. */
TOVK_API void TOVKPrintDocToFile(PDDoc doc, BXPathName path, PrintParamsRec* params);

/* Registers an external print client for the whole process, from any thread. The library only keeps the
 * pair, and never calls it. A NULL procedure is ignored. Raises kBXErrOutOfMemory. */
TOVK_API void ExtPrintAddClient(BXProcedure procedure, void* clientData);

#endif
