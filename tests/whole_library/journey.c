/*
 * Takes a library through a list of steps, from making and saving a PDF to reading, drawing and
 * printing it, and turns errors raised by longjmp into return codes. The handles a step must give
 * back go on a stack in the shared Journey, and takeSteps empties that stack after each step,
 * whether the step returned or raised. The steps hand each other no documents in memory:
 * createAndSave writes the PDF, and the later steps open it again by its path, so a file must
 * exist before they run. Wrong results stop at a CHECK instead of becoming an error code.
 */
#include "journey.h"

#include <string.h>

#include "../clients/check.h"

/* Fixed-point numbers with 16 fraction bits: POINTS(20) is 20 * 65536 = 1310720. */
#define POINTS(number) ((BXFixed)((number) * 65536))
#define ATOM BXAtomFromString

enum { side = 200 }; /* of a page, in points and in pixels */

static const char password[] = "open", ownerPassword[] = "own";
static const char noteText[] = "A note", bookmarkTitle[] = "The start";

/* ---- What a journey holds ---- */

typedef enum Kind { aDoc, aPage, aPageContent, anObject, aText, aPath, aFile, aStream, aFinder } Kind;

/* Belongs to the frame of takeSteps, not to that of attempt, so what a step changed here is still
   valid after a longjmp. */
typedef struct Journey {
  const char* prefix;
  /* A stack, since later handles may depend on earlier ones. The entries below heldCount are the
     live ones. */
  struct {
    Kind kind;
    void* handle;
  } held[40];
  int heldCount;
  char words[100];
  /* Row 0 is the top of the page. The bytes of a pixel are red, green and blue. */
  uint8_t pixels[side][side][3];
} Journey;

/* Functions that do not raise return NULL when there is no memory. */
static void* hold(Journey* journey, Kind kind, void* handle) {
  /* Raising here lets callers nest a creating call directly inside hold, and use the result
     without a test of their own. */
  if (!handle) BXRaise(kBXErrOutOfMemory);
  CHECK(journey->heldCount < 40);
  journey->held[journey->heldCount].kind = kind;
  journey->held[journey->heldCount++].handle = handle;
  return handle;
}

static void raiseIf(BXErrorCode error) {
  if (error) BXRaise(error);
}

/* The count goes down before the release, so a release that raises is not tried a second time, and
   the loop in takeSteps still comes to an end. */
static void releaseLast(Journey* journey) {
  void* handle = journey->held[--journey->heldCount].handle;
  switch (journey->held[journey->heldCount].kind) {
    case aDoc: PDDocClose(handle); break;
    case aPage: PDPageRelease(handle); break;
    /* The handle here is the page, not its content, because the content is released through its
       page. */
    case aPageContent: PDPageReleasePDEContent(handle, NULL); break;
    case anObject: PDERelease(handle); break;
    case aText: BXTextDestroy(handle); break;
    case aPath: BXFileSysReleasePathName(NULL, handle); break;
    /* Closing can be where a failed write shows, so its result is raised and not dropped. */
    case aFile: raiseIf(BXFileClose(handle)); break;
    case aStream: raiseIf(BXStmClose(handle) ? kBXErrWriteError : 0); break;
    case aFinder: PDWordFinderDestroy(handle); break;
  }
}

/* Takes a heldCount noted earlier; what was held up to that moment stays held. */
static void releaseDownTo(Journey* journey, int count) {
  while (journey->heldCount > count) releaseLast(journey);
}

/* The path stays on the stack, so callers use it without releasing it. Prefix "out" and extension
   "pdf" give "out.pdf". */
static BXPathName pathOf(Journey* journey, const char* extension) {
  char name[1024];
  snprintf(name, sizeof name, "%s.%s", journey->prefix, extension);
  return hold(journey, aPath, BXPathFromPlatformPath(name));
}

/* The file is held before the stream that writes to it, so the stream is closed first, while its
   file is still open. */
static BXStm createOutput(Journey* journey, const char* extension) {
  BXFile file;
  raiseIf(BXFileSysOpenFile(NULL, pathOf(journey, extension), kBXFileWrite | kBXFileCreate, &file));
  hold(journey, aFile, file);
  return hold(journey, aStream, BXFileStmWrOpen(file, 0));
}

/* ---- Making ---- */

static PDEFont newFont(Journey* journey) {
  const PDEFontAttrs wanted = {.name = ATOM("DejaVuSans")};
  /* The system font is looked up, not created, so it does not go on the stack. A machine without
     it stops at the CHECK. */
  PDSysFont found = PDFindSysFont(&wanted, sizeof wanted, 0);
  CHECK(found);
  PDSysEncoding encoding =
      hold(journey, anObject, PDSysEncodingCreateFromBaseName(ATOM("WinAnsiEncoding"), NULL));
  /* A subset font must be completed by PDEFontSubsetNow, which fillPage calls once its text is in
     place. */
  const uint32_t flags = kPDEFontCreateSubset | kPDEFontCreateToUnicode;
  return hold(journey, anObject, PDEFontCreateFromSysFontAndEncoding(found, encoding, BXAtomNull, flags));
}

/* A line of text, alone in a marked-content sequence. */
static PDEContainer newLine(Journey* journey, PDEFont font, const char* line, int height) {
  /* Scales the font to 20 points and starts the line at x = 20, with its baseline at the given
     height. */
  const BXFixedMatrix place = {POINTS(20), 0, 0, POINTS(20), POINTS(20), POINTS(height)};
  PDEText text = hold(journey, anObject, PDETextCreate());
  PDETextAdd(text, kPDETextRun, 0, line, (int32_t)strlen(line), font, NULL, 0, NULL, 0, &place);
  PDEContent inside = hold(journey, anObject, PDEContentCreate());
  PDEContentAddElem(inside, kPDEAfterLast, (PDEElement)text);
  PDEContainer container = hold(journey, anObject, PDEContainerCreate(ATOM("P"), NULL, true));
  PDEContainerSetContent(container, inside);
  return container;
}

/* Expects the container to be in the page's content already, as fillPage arranges. It is the only
   tagged one on its page, and readDocument finds it under marked-content number 0. */
static void tagAsParagraph(PDDoc doc, PDPage page, PDEContainer container) {
  PDSTreeRoot root;
  PDSElement paragraph;
  PDDocCreateStructTreeRoot(doc, &root);
  PDSElementCreate(doc, &paragraph);
  PDSElementSetType(paragraph, ATOM("P"));
  PDSTreeRootInsertKid(root, paragraph, kPDSAfterLast);
  PDSElementInsertMCAsKid(paragraph, PDPageGetKelObj(page), container, kPDSAfterLast);
}

/* Red on the left and blue on the right, from (20, 20) to (180, 80). */
static PDEImage newImage(Journey* journey) {
  /* Two RGB pixels, side by side. */
  static const uint8_t samples[] = {255, 0, 0, 0, 0, 255};
  const PDEImageAttrs attrs = {kPDEImageExternal, 2, 1, 8, {0}, BXAtomNull};
  /* An image fills the unit square, so this stretches it to 160 by 60 points. Red meets blue at x
     = 20 + 80 = 100. */
  const BXFixedMatrix place = {POINTS(160), 0, 0, POINTS(60), POINTS(20), POINTS(20)};
  PDEColorSpace rgb = hold(journey, anObject, PDEColorSpaceCreateFromName(ATOM("DeviceRGB")));
  return hold(journey, anObject,
              PDEImageCreate(&attrs, sizeof attrs, &place, 0, rgb, NULL, NULL, NULL, samples, 0));
}

/* The layer starts switched off, and kPDOCAllOn shows the content only while its groups are all
   on. What carries the result is therefore neither drawn nor found among the visible words. The
   NULL ends the list of groups. */
static PDOCMD newHiddenLayer(Journey* journey, PDDoc doc) {
  const PDOCG groups[] = {PDOCGCreate(doc, hold(journey, aText, BXTextFromPDText("Draft"))), NULL};
  PDOCGSetInitialState(groups[0], PDDocGetOCConfig(doc), false);
  return PDOCMDFindOrCreate(doc, groups, kPDOCAllOn);
}

static void fillPage(Journey* journey, PDDoc doc, PDPage page) {
  PDEContent content = PDPageAcquirePDEContent(page, NULL);
  /* The page is what releaseLast needs, but the acquired content is what can be missing. Passing
     NULL in that case makes hold raise. */
  hold(journey, aPageContent, content ? page : NULL);
  PDEFont font = newFont(journey);

  PDEContainer shown = newLine(journey, font, "Whole caf\xE9", 150);
  PDEContentAddElem(content, kPDEAfterLast, (PDEElement)shown);
  tagAsParagraph(doc, page, shown);

  PDEContainer hidden = newLine(journey, font, "Hidden", 110);
  PDEElementSetOCMD((PDEElement)hidden, newHiddenLayer(journey, doc));
  PDEContentAddElem(content, kPDEAfterLast, (PDEElement)hidden);

  PDEContentAddElem(content, kPDEAfterLast, (PDEElement)newImage(journey));
  /* The edited content must be set back into the page before releaseDownTo releases it. */
  PDPageSetPDEContentCanRaise(page, NULL);
  /* Both lines use this font, so subsetting waits until the characters of both are known. */
  PDEFontSubsetNow(font, PDDocGetKelDoc(doc));
}

static void addNoteAndBookmark(PDDoc doc, PDPage page) {
  /* In the order left, top, right, bottom. The note lies between heights 175 and 195, above both
     bands in which drawSecondPage counts ink. */
  const BXFixedRect rect = {POINTS(170), POINTS(195), POINTS(195), POINTS(175)};
  PDTextAnnotSetContents(PDPageAddNewAnnot(page, kPDAfterLast, ATOM("Text"), &rect), noteText,
                         sizeof noteText - 1);
  PDAction goToPage = PDActionNewFromDest(doc, PDViewDestCreate(doc, page, ATOM("Fit"), NULL, 0), doc);
  PDBookmarkSetAction(PDBookmarkAddNewChild(PDDocGetBookmarkRoot(doc), bookmarkTitle), goToPage);
}

/* The document is left as the last entry held, and whatever was needed to build it is released.
   createAndSave relies on this to close the copy with a single releaseLast. */
static PDDoc createDocument(Journey* journey) {
  PDDoc doc = hold(journey, aDoc, PDDocCreate());
  /* Counted after the document was held, so that releaseDownTo spares it. */
  const int before = journey->heldCount;
  const BXFixedRect box = {0, POINTS(side), POINTS(side), 0};
  PDPage page = hold(journey, aPage, PDDocCreatePage(doc, kPDLastPage, box));
  fillPage(journey, doc, page);
  addNoteAndBookmark(doc, page);
  releaseDownTo(journey, before);
  return doc;
}

/* The handler comes first, because the security data is made for the new handler. The permissions
   leave out modifying, which readDocument then expects to be denied. */
static void encrypt(PDDoc doc) {
  PDDocSetNewCryptHandler(doc, ATOM("Standard"));
  StdSecData* data = PDDocNewSecurityData(doc);
  data->revision = 4;
  data->cryptMethod = kPDCryptAES;
  data->newUserPassword = data->hasUserPassword = 1;
  strcpy(data->userPassword, password);
  data->newOwnerPassword = data->hasOwnerPassword = 1;
  strcpy(data->ownerPassword, ownerPassword);
  data->permissions = kPDPermPrint | kPDPermPrintHighQuality | kPDPermCopy;
  PDDocSetNewSecurityData(doc, data);
}

static void createAndSave(Journey* journey) {
  PDDoc doc = createDocument(journey);
  PDDocInsertPages(doc, kPDLastPage, createDocument(journey), 0, kPDAllPages, kPDInsertAll, NULL, NULL, NULL,
                   NULL);
  /* Closes the copy, which is on top of the stack; its pages are in doc by now. */
  releaseLast(journey);
  PDDocSetInfo(doc, "Title", "Journey", 7);
  encrypt(doc);
  const PDDocSaveParamsRec params = {.size = sizeof params,
                                     .flags = kPDSaveFull,
                                     .path = pathOf(journey, "pdf"),
                                     .compression = kPDSaveCompressAll,
                                     .optimizations = kPDSaveRemoveDuplicates | kPDSaveCompressStreams};
  PDDocSaveWithParams(doc, &params);
}

/* ---- Reading ---- */

static BXBool givePassword(PDDoc doc, void* unused) {
  (void)unused;
  /* Authorizes with the user password, not the owner's, so the restrictions on the document stay
     in force. */
  return (PDDocAuthorize(doc, kPDPermOpen, password) & kPDPermOpen) != 0;
}

static PDDoc openSavedFile(Journey* journey) {
  return hold(journey, aDoc, PDDocOpen(pathOf(journey, "pdf"), NULL, givePassword, false));
}

/* Appends the word in Latin-1, and a "|". */
static BXBool gatherWord(PDWordFinder finder, PDWord word, int32_t page, void* words) {
  (void)finder;
  (void)page;
  /* The word arrives as UTF-16 with the high byte first, so the odd bytes hold the Latin-1 codes.
     A word of four letters has length 8, and bytes 1, 3, 5 and 7 are kept. */
  char utf16[40];
  PDWordGetString(word, utf16, sizeof utf16);
  char* end = strchr(words, '\0');
  for (int n = 1; n < PDWordGetLength(word); n += 2) *end++ = utf16[n];
  strcpy(end, "|");
  /* Returning true keeps the enumeration going to the next word. */
  return true;
}

static void readDocument(Journey* journey) {
  PDDoc doc = openSavedFile(journey);
  CHECK(PDDocGetNumPages(doc) == 2);
  CHECK(PDDocPermRequest(doc, kPDPermObjDocument, kPDPermOprModify, NULL) == kPDPermDenied);
  /* Each of the two merged documents brought a layer of its own. */
  CHECK(PDDocGetNumOCGs(doc) == 2);

  char text[40];
  CHECK(PDDocGetInfo(doc, "Title", text, sizeof text) == 7 && !strcmp(text, "Journey"));
  PDBookmarkGetTitle(PDBookmarkGetFirstChild(PDDocGetBookmarkRoot(doc)), text, sizeof text);
  CHECK(!strcmp(text, bookmarkTitle));

  PDWordFinder finder = hold(journey, aFinder, PDDocCreateWordFinderEx(doc, 0, true, NULL));
  /* Both pages must pass the same checks, as the second came from an identical document. The pages
     stay held until the step is over. */
  for (int32_t index = 0; index < 2; ++index) {
    PDPage page = hold(journey, aPage, PDDocAcquirePage(doc, index));
    PDTextAnnotGetContents(PDPageGetAnnot(page, 0), text, sizeof text);
    CHECK(!strcmp(text, noteText));

    PDSElement paragraph;
    PDSMCIDGetParent(0, PDPageGetKelObj(page), &paragraph);
    CHECK(PDSElementGetType(paragraph) == ATOM("P"));

    /* gatherWord appends, so the words of the page before must go. */
    journey->words[0] = '\0';
    PDWordFinderEnumVisibleWords(finder, index, NULL, gatherWord, journey->words);
    /* "Hidden" must be absent, because its layer is off. */
    CHECK(!strcmp(journey->words, "Whole|caf\xE9|"));
  }
}

/* The number of dark pixels between two heights of the page. */
static int inkBetween(const Journey* journey, int bottom, int top) {
  /* Heights count from the bottom and rows from the top: heights 145 to 170 are rows 30 to 54.
     Green below 128 counts as dark, so pure red and pure blue would count too; the bands asked for
     must keep clear of the image. */
  int count = 0;
  for (int row = side - top; row < side - bottom; ++row)
    for (int x = 0; x < side; ++x) count += journey->pixels[row][x][1] < 128;
  return count;
}

static void drawSecondPage(Journey* journey) {
  /* Index 1 is the page that was merged in from the copy. */
  PDPage page = hold(journey, aPage, PDDocAcquirePage(openSavedFile(journey), 1));
  PDPixelBuffer buffer = {sizeof buffer, journey->pixels, side, side, side * 3, kPDPixelsRGB};
  BXFixedMatrix matrix;
  /* The flipped matrix puts the top of the page in row 0, which the row arithmetic here and in
     inkBetween depends on. */
  PDPageGetFlippedMatrix(page, &matrix);
  PDPrefSetAntialiasLevel(kPDAntialiasText);
  PDPageDrawContentsToWindowEx(page, &buffer, NULL, false, &matrix, kPDDrawBackground, NULL, NULL, NULL);
  /* Row 150 is height 50, inside the image's 20 to 80. Columns 50 and 150 lie on either side of
     the colour change at 100. */
  CHECK(!memcmp(journey->pixels[150][50], "\xFF\0\0", 3) &&
        !memcmp(journey->pixels[150][150], "\0\0\xFF", 3));
  /* The first band holds the visible line, with its baseline at 150. The second surrounds the
     hidden line at 110 and must stay blank. */
  CHECK(inkBetween(journey, 145, 170) > 200 && inkBetween(journey, 100, 130) == 0);

  /* A binary PPM is this header followed by the raw rows, which is just how pixels is laid out. */
  static const char header[] = "P6 200 200 255\n";
  BXStm out = createOutput(journey, "ppm");
  BXStmWrite(header, 1, sizeof header - 1, out);
  BXStmWrite(journey->pixels, 1, sizeof journey->pixels, out);
}

static void printDocument(Journey* journey) {
  PDDoc doc = openSavedFile(journey);
  PrintParamsRec params = PRINT_PARAMS_DEFAULTS;
  params.setPageSize = true;
  TOVKPrintParamsRec print = {
      .size = sizeof print, .printToFile = 1, .params = &params, .outStream = createOutput(journey, "ps")};
  /* Printing reports its error as a result, so it is raised here to reach attempt like the others. */
  raiseIf(TOVKPrintDoc(doc, &print));
}

/* ---- The whole ---- */

static BXErrorCode attempt(void (*step)(Journey*), Journey* journey) {
  /* A raise inside the step lands at _setjmp for a second time, now with a nonzero value, and the
     code is read from the frame. Only a step that returned normally reaches the pop. */
  BXExceptionFrame frame;
  BXPushExceptionFrame(&frame, NULL);
  if (_setjmp(frame.jump) != 0) return frame.code;
  step(journey);
  BXPopExceptionFrame();
  return 0;
}

/* `steps` ends in NULL. What a step holds is released behind it. */
static BXErrorCode takeSteps(const char* prefix, void (*const* steps)(Journey*)) {
  Journey journey = {.prefix = prefix};
  BXErrorCode error = 0;
  for (; *steps && !error; ++steps) {
    error = attempt(*steps, &journey);
    while (journey.heldCount > 0) {
      /* Each release has an attempt of its own, so one that raises does not keep the rest from
         being released. The first error wins, but a failed close after a good step still becomes
         the result and stops the journey. */
      const BXErrorCode ofRelease = attempt(releaseLast, &journey);
      if (!error) error = ofRelease;
    }
  }
  return error;
}

BXErrorCode makeJourney(const char* prefix) {
  return takeSteps(prefix,
                   (void (*[])(Journey*)){createAndSave, readDocument, drawSecondPage, printDocument, NULL});
}

/* Needs PREFIX.pdf from an earlier journey. Drawing also writes PREFIX.ppm anew. */
BXErrorCode checkSavedFile(const char* prefix) {
  return takeSteps(prefix, (void (*[])(Journey*)){readDocument, drawSecondPage, NULL});
}
