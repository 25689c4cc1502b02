/* Adds notes, links and bookmarks to a document, and exchanges notes as FDF.
 *
 *     annotate add FILE OUT TEXT            adds a note, a link to the last page and a bookmark per page
 *     annotate export FILE NOTES.fdf        writes the notes to an FDF file
 *     annotate import FILE NOTES.fdf OUT    adds the notes of an FDF file
 */
#include "common.h"

#define POINTS(number) ((BXFixed)((number) * 65536))

static PDAction goToPage(PDDoc doc, int32_t index) {
  PDPage page = PDDocAcquirePage(doc, index);
  BXFixedRect box;
  PDPageGetCropBox(page, &box);
  PDViewDest dest = PDViewDestCreate(doc, page, BXAtomFromString("Fit"), &box, 0);
  PDPageRelease(page);
  return PDActionNewFromDest(doc, dest, doc);
}

/* `across` and `down` count from the upper-left corner of the page. */
static PDAnnot addAnnot(PDPage page, const char* subtype, int across, int down, int width, int height) {
  BXFixedRect box;
  PDPageGetCropBox(page, &box);
  BXFixedRect rect = {.left = box.left + POINTS(across), .top = box.top - POINTS(down)};
  rect.right = rect.left + POINTS(width);
  rect.bottom = rect.top - POINTS(height);
  return PDPageAddNewAnnot(page, kPDAfterLast, BXAtomFromString(subtype), &rect);
}

static void addNoteAndLink(PDDoc doc, const char* text) {
  const PDColorValueRec orange = {kPDDeviceRGB, {POINTS(1), POINTS(0.6), 0}};
  PDPage page = PDDocAcquirePage(doc, 0);

  PDAnnot note = addAnnot(page, "Text", 20, 20, 24, 24);
  int32_t length = 0;
  char* contents = pdfTextFromUTF8(text, &length);
  PDTextAnnotSetContents(note, contents, length);
  BXfree(contents);
  PDAnnotSetColor(note, &orange);

  PDAnnot link = addAnnot(page, "Link", 60, 20, 100, 24);
  PDLinkAnnotSetAction(link, goToPage(doc, PDDocGetNumPages(doc) - 1));
  PDPageRelease(page);
}

static void addBookmarks(PDDoc doc) {
  PDBookmark pages = PDBookmarkAddNewChild(PDDocGetBookmarkRoot(doc), "Pages");
  for (int32_t index = 0; index < PDDocGetNumPages(doc); ++index) {
    char title[32];
    snprintf(title, sizeof title, "Page %d", index + 1);
    PDBookmarkSetAction(PDBookmarkAddNewChild(pages, title), goToPage(doc, index));
  }
  PDBookmarkSetOpen(pages, false);
}

static void save(PDDoc doc, const char* file) {
  saveDocument(doc, file, (PDDocSaveParamsRec){.flags = kPDSaveFull});
}

static void exportNotes(PDDoc doc, const char* fdfFile) {
  int32_t count = 0;
  KelDoc fdf = PDDocExportNotes(doc, NULL, NULL, NULL, NULL, NULL, &count);
  BXPathName path = BXPathFromPlatformPath(fdfFile);
  BXFile file = NULL;
  BXErrorCode error = BXFileSysOpenFile64(NULL, path, kBXFileRead | kBXFileWrite | kBXFileCreate, &file);
  BXFileSysReleasePathName(NULL, path);
  if (error) raiseForOutput(fdfFile, error);
  const KelDocSaveParams params = {.size = sizeof params, .header = "%FDF-1.2"};
  KelDocSaveToFile(fdf, file, KelSaveFlagFull | KelSaveFlagKeepXref, &params);
  KelDocClose(fdf);
  error = BXFileClose(file);
  if (error) raiseForOutput(fdfFile, error);
  printf("exported: %d\n", count);
}

static void importNotes(PDDoc doc, const char* fdfFile) {
  /* FDF files need no cross-reference table, and one that has none is read by repairing it. */
  KelDocOpenParams params = {.size = sizeof params, .flags = KelDocOpenRepair, .header = "%FDF-"};
  params.path = BXPathFromPlatformPath(fdfFile);
  KelDoc fdf = KelDocOpenWithParams(&params);
  BXFileSysReleasePathName(NULL, params.path);
  printf("imported: %d\n", PDDocImportKelDocNotes(doc, fdf, NULL, NULL, NULL, NULL, NULL, NULL));
  KelDocClose(fdf);
}

static void run(void* data) {
  char** arguments = data;
  PDDoc doc = openDocument(arguments[2], NULL, true);
  if (!strcmp(arguments[1], "add")) {
    addNoteAndLink(doc, arguments[4]);
    addBookmarks(doc);
    save(doc, arguments[3]);
  } else if (!strcmp(arguments[1], "export")) {
    exportNotes(doc, arguments[3]);
  } else {
    importNotes(doc, arguments[3]);
    save(doc, arguments[4]);
  }
  PDDocClose(doc);
}

int main(int count, char** arguments) {
  bool understood = (count == 4 && !strcmp(arguments[1], "export")) ||
                    (count == 5 && (!strcmp(arguments[1], "add") || !strcmp(arguments[1], "import")));
  if (understood) return runWithLibrary(arguments[2], run, arguments);
  fprintf(stderr,
          "usage: annotate add FILE OUT TEXT\n"
          "       annotate export FILE NOTES.fdf\n"
          "       annotate import FILE NOTES.fdf OUT\n");
  return 2;
}
