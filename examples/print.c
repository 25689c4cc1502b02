/* Prints a PDF file as a PostScript job or an EPS file, or on a printer.
 *
 *     print [--password P] [--level N] [--pages A-B] [--eps] [--separations] FILE OUT
 *     print [--password P] [--level N] [--pages A-B] --printer NAME FILE
 *
 * Each page gets a sheet of the size of its crop box, and its annotations. An EPS file holds the first page.
 * With --separations each ink gets a file of its own, named as OUT with the ink before the extension.
 *
 * NAME is a print queue or an ipp:// address. There pages are turned and shrunk to fit the paper.
 */
#include <ctype.h>

#include "common.h"

/* Prints a range of pages as PostScript into files, or on a printer. readArguments fills a
   Request; print opens the document, settles the page range, fits the media boxes, and then goes
   one of three ways: printOnPrinter, printComposite with a single output, or printSeparations with
   an output for each ink. If printing to files fails, the outputs are flushed first to find out
   whether writing was the cause. The warning handler holds the address of the Request's faults,
   which willPrintPage refills for each page. */
typedef struct Request {
  const char *file, *out, *printer, *password;
  int level;
  PageRange pages;
  bool eps, separations;
  Faults faults;
} Request;

/* Turns an error that a function returns into one that is raised, as the rest of the program
   expects. */
static void check(BXErrorCode error) {
  if (error) BXRaise(error);
}

/* ---- Output files ---- */

typedef struct Output {
  char name[FILENAME_MAX];
  BXFile file;
  BXStm stream;
} Output;

static Output createOutput(const char* name) {
  Output output;
  snprintf(output.name, sizeof output.name, "%s", name);
  BXPathName path = BXPathFromPlatformPath(name);
  BXErrorCode error = BXFileSysOpenFile64(NULL, path, kBXFileWrite | kBXFileCreate, &output.file);
  /* Released before the error is looked at, because raising would leave the function without doing
     it. */
  BXFileSysReleasePathName(NULL, path);
  if (error) raiseForOutput(name, error);
  /* A file that was there before may be longer than the new job, and its old end would remain
     behind the new text. */
  if (BXFileGetEOF64(output.file) > 0) BXFileSetEOF64(output.file, 0);
  output.stream = BXFileStmWrOpen(output.file, 0);
  return output;
}

/* Raises `error`, which ended the printing. If the output cannot be written, it is to blame. */
static void raiseForPrinting(const Output* outputs, int32_t count, BXErrorCode error) {
  /* Flushing pushes out what is still buffered, so an output that cannot be written shows itself
     here. The first one that fails is named. */
  for (int32_t i = 0; i < count; ++i)
    if (BXStmFlush(outputs[i].stream) != 0) raiseForOutput(outputs[i].name, error);
  BXRaise(error);
}

static void closeOutput(const Output* output) {
  /* The stream has to go before its file, since closing it can still write buffered bytes. */
  if (BXStmClose(output->stream) != 0) raiseForOutput(output->name, kBXErrWriteError);
  BXErrorCode error = BXFileClose(output->file);
  if (error) raiseForOutput(output->name, error);
}

/* ---- Printing ---- */

/* The job asks for sheets of the size of the media box. The document is not saved, so we may change that. */
static void cutMediaToCropBoxes(PDDoc doc, PageRange pages) {
  for (int32_t number = pages.first; number <= pages.last; ++number) {
    PDPage page = PDDocAcquirePage(doc, number);
    BXFixedRect media, crop;
    PDPageGetMediaBox(page, &media);
    PDPageGetCropBox(page, &crop);
    if (memcmp(&media, &crop, sizeof crop) != 0) PDPageSetMediaBox(page, crop);
    PDPageRelease(page);
  }
}

static void willPrintPage(PDDoc doc, int32_t page, BXStm stm, void* data) {
  (void)doc;
  (void)stm;
  Request* request = data;
  request->faults = (Faults){request->file, page, 0};
  showProgress(page, request->pages);
}

static void printComposite(PDDoc doc, PrintParamsRec* params, const char* name) {
  Output output = createOutput(name);
  TOVKPrintParamsRec print = {
      .size = sizeof print, .printToFile = 1, .params = params, .outStream = output.stream};
  BXErrorCode error = TOVKPrintDoc(doc, &print);
  if (error) raiseForPrinting(&output, 1, error);
  /* Reached only after success: raiseForPrinting leaves the function by raising. */
  closeOutput(&output);
}

/* Needs no Output. The paper is given here, so pages are turned and shrunk to it instead of asking
   for sheets of their own size. */
static void printOnPrinter(PDDoc doc, const Request* request) {
  PrintParamsRec params = PRINT_PARAMS_DEFAULTS;
  params.rotateAndCenter = true;
  TOVKPrintParamsRec print = {.size = sizeof print,
                              .params = &params,
                              .docName = request->file,
                              .deviceName = request->printer,
                              .firstPage = request->pages.first,
                              .lastPage = request->pages.last,
                              .shrinkToFit = 1,
                              .printAnnots = 1,
                              .psLevel = request->level};
  check(TOVKPrintDoc(doc, &print));
}

/* ---- Separations, which take the long way ---- */

typedef struct Plates {
  /* Its pointer `plates` leads to the array below, so a Plates must not be copied once it is set
     up. Entry i of both arrays belongs to the same ink. */
  PrintPlateListRec list;
  PrintPlateRec plates[kPDMostPlates];
  Output outputs[kPDMostPlates];
} Plates;

static void addPlate(Plates* plates, BXAtom ink, int8_t processIndex) {
  for (int32_t i = 0; i < plates->list.count; ++i)
    if (plates->plates[i].colorant == ink) return;
  /* Comes after the search, so a full list still accepts an ink that it already has. */
  if (plates->list.count == kPDMostPlates) BXRaise(kBXErrBadParameter);
  plates->plates[plates->list.count++] = (PrintPlateRec){ink, processIndex, kPDPlatePrints, NULL, -1, -1};
}

static BXBool noteInk(const PDPageInkRec* ink, void* plates) {
  const char* name = BXAtomGetString(ink->colorantName);
  /* These two are not inks: in a PDF "All" paints on every plate and "None" on no plate. The -1
     tells spot inks from the process inks 0 to 3. */
  if (strcmp(name, "All") && strcmp(name, "None")) addPlate(plates, ink->colorantName, -1);
  return true;
}

static void findPlates(PDDoc doc, PageRange pages, Plates* plates) {
  const char* processInks[] = {"Cyan", "Magenta", "Yellow", "Black"};
  /* The process inks go first, so they are files 1 to 4 even if no page uses them. When noteInk
     meets one again, addPlate drops it. */
  for (int8_t i = 0; i < 4; ++i) addPlate(plates, BXAtomFromString(processInks[i]), i);
  for (int32_t number = pages.first; number <= pages.last; ++number) {
    PDPage page = PDDocAcquirePage(doc, number);
    PDPageEnumInksEx(page, kPDWalkAnnotations | kPDWalkForPrinting, noteInk, plates);
    PDPageRelease(page);
  }
}

/* The name of an ink may hold any bytes, so only its letters and digits are taken. Its number keeps it apart.
 */
static Output createPlateFile(const char* out, int32_t number, BXAtom ink) {
  char letters[64], name[4096];
  size_t length = 0;
  /* Leaves one byte for the final zero, so at most 63 characters are taken. */
  for (const char* c = BXAtomGetString(ink); *c && length + 1 < sizeof letters; ++c)
    if (isalnum((unsigned char)*c)) letters[length++] = *c;
  letters[length] = 0;
  const char* extension = strrchr(out, '.');
  /* A dot in a folder's name is no extension: for "a.b/out" the last dot has a slash behind it,
     and the ink goes to the end of the name. */
  if (!extension || strchr(extension, '/')) extension = out + strlen(out);
  /* "out.ps" with number 5 and ink "Spot 1" gives "out-5-Spot1.ps". snprintf returns the length it
     would have needed, so a name that was cut off raises an error instead of creating a wrong
     file. */
  if (snprintf(name, sizeof name, "%.*s-%d-%s%s", (int)(extension - out), out, number, letters, extension) >=
      (int)sizeof name)
    BXRaise(kBXErrBadParameter);
  return createOutput(name);
}

/* Gives the same bytes to every plate. One short write makes the whole call return 0, even if
   earlier plates have taken theirs. */
static int32_t writeToAllPlates(const char* bytes, int32_t count, PrintClientRec* client) {
  for (int32_t i = 0; i < client->plateList->count; ++i)
    if (BXStmWrite(bytes, 1, count, client->plateList->plates[i].stream) != count) return 0;
  return count;
}

static BXBool downloadFont(BXStm stm, PDFont font, PrintClientRec* client, uint32_t flags) {
  (void)flags;
  return PDFontStreamPS(font, stm, client->fontDownloadContext);
}

/* Gives PDDocPrintPages the signature that attempt calls. */
static void printPages(void* client) { PDDocPrintPages(client); }

static void printSeparations(PDDoc doc, PrintParamsRec* params, const Request* request) {
  /* Static because it holds a name of FILENAME_MAX bytes for each possible plate, much for a
     stack, and because the count must start at 0. Nothing resets it, so it serves one call in a
     run. */
  static Plates plates;
  plates.list.plates = plates.plates;
  findPlates(doc, request->pages, &plates);
  for (int32_t i = 0; i < plates.list.count; ++i) {
    plates.outputs[i] = createPlateFile(request->out, i + 1, plates.plates[i].colorant);
    plates.plates[i].stream = plates.outputs[i].stream;
  }
  /* Replaces the DeviceRGB that print has set for composite output. */
  params->colorMgmtValue = (int32_t)BXAtomFromString("DeviceCMYK");
  /* An EPS file is placed into another page and must not set a page size, so exactly one of these
     two is on. */
  params->usePageMatrix = request->eps;
  params->setPageSize = !request->eps;
  PrintClientRec client = {.size = sizeof client,
                           .doc = doc,
                           .params = params,
                           .writeProc = writeToAllPlates,
                           .downloadFontProc = downloadFont,
                           .emitGlyphsProc = PDFontPSEmitGlyphsIncr,
                           .componentFontListProc = PDFontPSGetComponentFontList,
                           .flushGlyphListProc = PDFontPSFlushIncrGlyphList,
                           .plateList = &plates.list};
  /* The context is made from the client and then stored in it, so it cannot be part of the
     initializer above. */
  client.fontDownloadContext = PDFontDownloadContextCreate(&client);
  /* Caught here so that the context is destroyed in either case; the error is raised again
     afterwards, before the outputs are closed. */
  BXErrorCode error = attempt(printPages, &client);
  PDFontDownloadContextDestroy(client.fontDownloadContext);
  if (error) raiseForPrinting(plates.outputs, plates.list.count, error);
  for (int32_t i = 0; i < plates.list.count; ++i) closeOutput(&plates.outputs[i]);
}

/* ---- The program ---- */

static void print(void* data) {
  Request* request = data;
  PDDoc doc = openDocument(request->file, request->password, true);
  request->pages = pagesOf(doc, request->pages);
  if (request->eps) request->pages.last = request->pages.first;
  /* Must follow the lines that settle the range, so that only pages to be printed are changed. */
  cutMediaToCropBoxes(doc, request->pages);
  BWExtensionMgrRegisterNotification(kBXNotifyDocWillPrintPage, NULL, (BXProcedure)willPrintPage, request);
  /* Set already now, so that a warning that comes before the first page notification has a file
     and page to be reported for. */
  request->faults = (Faults){request->file, request->pages.first, 0};
  BXRegisterWarningHandler(reportFault, kBXWarningContent, &request->faults);
  if (request->printer) {
    printOnPrinter(doc, request);
    PDDocClose(doc);
    return;
  }

  PrintPageRange range = {request->pages.first, request->pages.last, PrintRangeAll};
  PrintParamsRec params = PRINT_PARAMS_DEFAULTS;
  /* Only the address is stored, so `range` has to live until printing is over. */
  params.pageRanges = &range;
  params.numPageRanges = 1;
  params.psLevel = request->level;
  params.epsMode = request->eps ? kPDPrintEPS : kPDPrintPostScript;
  params.setPageSize = true;
  params.autoRotate = false;
  params.annotMode = kPDPrintAllAnnots;
  params.binaryOK = false;
  params.fontPolicyBase13 = kPDSendInSetup;
  params.colorMgmtValue = (int32_t)BXAtomFromString("DeviceRGB");
  if (request->separations)
    printSeparations(doc, &params, request);
  else
    printComposite(doc, &params, request->out);
  PDDocClose(doc);
}

static bool readArguments(int count, char** arguments, Request* request) {
  int i = 1;
  for (; i < count - 2 && arguments[i][0] == '-'; ++i) {
    if (!strcmp(arguments[i], "--eps"))
      request->eps = true;
    else if (!strcmp(arguments[i], "--separations"))
      request->separations = true;
    else if (!strcmp(arguments[i], "--password"))
      request->password = arguments[++i];
    else if (!strcmp(arguments[i], "--printer"))
      request->printer = arguments[++i];
    else if (!strcmp(arguments[i], "--level"))
      request->level = atoi(arguments[++i]);
    else if (strcmp(arguments[i], "--pages") || !readPageRange(arguments[++i], &request->pages))
      return false;
  }
  /* With --printer just FILE may be left, otherwise FILE and OUT. */
  if (i != count - (request->printer ? 1 : 2)) return false;
  request->file = arguments[i];
  /* With a printer this reads the null pointer that ends the arguments, so `out` is NULL. */
  request->out = arguments[i + 1];
  /* atoi gives 0 for text that is not a number, which is refused here as well. */
  return request->level >= 1 && request->level <= 3;
}

int main(int count, char** arguments) {
  Request request = {.level = 3, .pages = ALL_PAGES};
  if (!readArguments(count, arguments, &request)) {
    fputs(
        "usage: print [--password P] [--level N] [--pages A-B] [--eps] [--separations] FILE OUT\n"
        "       print [--password P] [--level N] [--pages A-B] --printer NAME FILE\n",
        stderr);
    return 2;
  }
  return runWithLibrary(request.file, print, &request);
}
