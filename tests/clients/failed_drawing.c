/* A read that fails while a page is drawn, and lack of memory, are reported, also inside a pattern cell or a
 * soft mask, and the next try draws the whole page. */
#include <stdlib.h>
#include <string.h>
#include <unistd.h>

#include "check.h"
#include "tovk/tovk.h"

enum { side = 100, imageSide = 300 };

static int readsUntilFailure = -1; /* -1: never */
static BXErrorCode failure;

static int32_t readOrFail(void* buffer, int32_t size, int32_t count, BXMDFile handle, BXErrorCode* error) {
  /* From 2, two reads succeed, and the third fails and leaves -1. So just one read fails, later
     ones work again, and a negative value shows that the failure took place. */
  if (readsUntilFailure < 0 || readsUntilFailure-- > 0)
    return BXGetDefaultFileSys()->read(buffer, size, count, handle, error);
  *error = failure;
  return 0;
}

/* Each page paints the same image: in one large pattern cell, in a small cell that is repeated, in a soft
 * mask. */
static const char* const forms[] = {
    "/PatternType 1 /PaintType 1 /TilingType 1 /BBox [0 0 100 100] /XStep 500 /YStep 500",
    "/PatternType 1 /PaintType 1 /TilingType 1 /BBox [0 0 100 100] /XStep 100 /YStep 100 /Matrix [.2 0 0 .2 "
    "0 0]",
    "/Type /XObject /Subtype /Form /BBox [0 0 100 100] /Group << /S /Transparency /CS /DeviceGray >>"};
/* The %d takes the number of the pattern or form object. Entry n here and in `contents` belongs to
   forms[n]; `pages` counts `forms`, so the three arrays must stay equally long. */
static const char* const resources[] = {"/Pattern << /P %d 0 R >>", "/Pattern << /P %d 0 R >>",
                                        "/ExtGState << /P << /SMask << /S /Luminosity /G %d 0 R >> >> >>"};
static const char* const contents[] = {"/Pattern cs /P scn 0 0 100 100 re f",
                                       "/Pattern cs /P scn 0 0 100 100 re f",
                                       "/P gs 1 0 0 rg 0 0 100 100 re f"};
enum { pages = sizeof forms / sizeof *forms };

static void writeFile(const char* name) {
  static const char cell[] = "q 100 0 0 100 0 0 cm /I Do Q";
  FILE* file = fopen(name, "wb");
  CHECK(file);
  fprintf(
      file,
      "%%PDF-1.4\n1 0 obj <</Type /Catalog /Pages 2 0 R>> endobj\n2 0 obj <</Type /Pages /Count %d /Kids [",
      pages);
  /* Page 0 is object 10, with its contents in 11, its pattern or form in 12 and the image in 13;
     page 1 starts at 20. */
  for (int i = 0; i < pages; ++i) fprintf(file, "%d 0 R ", 10 + 10 * i);
  fprintf(file, "] /MediaBox [0 0 %d %d]>> endobj\n", side, side);
  for (int i = 0; i < pages; ++i) {
    const int page = 10 + 10 * i;
    fprintf(file, "%d 0 obj <</Type /Page /Parent 2 0 R /Contents %d 0 R /Resources <<", page, page + 1);
    fprintf(file, resources[i], page + 2);
    fprintf(file, ">> >> endobj\n%d 0 obj <</Length %zu>> stream\n%s\nendstream endobj\n", page + 1,
            strlen(contents[i]), contents[i]);
    fprintf(
        file,
        "%d 0 obj <<%s /Resources <</XObject <</I %d 0 R>> >> /Length %zu>> stream\n%s\nendstream endobj\n",
        page + 2, forms[i], page + 3, strlen(cell), cell);
    fprintf(file,
            "%d 0 obj <</Type /XObject /Subtype /Image /Width %d /Height %d /BitsPerComponent 8 "
            "/ColorSpace /DeviceRGB /Length %d>> stream\n",
            page + 3, imageSide, imageSide, 3 * imageSide * imageSide);
    /* Writes exactly the 270000 bytes that /Length announces. The values stay below 200, so the
       image differs from the white background, and they change every 1000 bytes, which does not
       line up with the rows of 900. */
    for (int n = 0; n < 3 * imageSide * imageSide; ++n) fputc(n / 1000 % 200, file);
    fprintf(file, "\nendstream endobj\n");
  }
  /* There is no cross-reference table, so the library has to find the objects by itself. */
  fprintf(file, "trailer <</Root 1 0 R>>\n");
  CHECK(!fclose(file));
}

static PDDoc openFile(BXPathName path) {
  /* Static because the document may read through this record after this function has returned. */
  static BXFileSysRec fileSys;
  fileSys = *BXGetDefaultFileSys();
  fileSys.read = readOrFail;
  return PDDocOpen(path, &fileSys, NULL, true);
}

static BXErrorCode draw(PDDoc doc, int32_t number, uint8_t pixels[3 * side * side]) {
  const BXFixedMatrix matrix = {1 << 16, 0, 0, 1 << 16, 0, 0};
  PDPixelBuffer picture = {
      .size = sizeof picture, .width = side, .height = side, .format = kPDPixelsRGB, .rowBytes = 3 * side};
  /* Each drawing starts from white, so that pictures can be compared byte by byte. */
  picture.pixels = memset(pixels, 255, 3 * side * side);
  /* Set after _setjmp and read after a jump back; without volatile, its value would then be
     indeterminate. */
  PDPage volatile page = NULL;
  BXExceptionFrame frame;
  BXPushExceptionFrame(&frame, NULL);
  if (_setjmp(frame.jump) == 0) {
    page = PDDocAcquirePage(doc, number);
    PDPageDrawContentsToWindowEx(page, &picture, NULL, false, &matrix, 0, NULL, NULL, NULL);
    /* A frame that has caught an error is already gone, so it is popped only when nothing was
       raised. */
    BXPopExceptionFrame();
    frame.code = 0;
  }
  /* Reached with and without an error; `page` is still NULL if acquiring it failed. */
  PDPageRelease(page);
  return frame.code;
}

/* ---- Memory that is too short for one large block ---- */

static size_t largestBlock = SIZE_MAX;

static void* allocate(void* clientData, size_t size) {
  (void)clientData;
  return size > largestBlock ? NULL : malloc(size);
}

static void release(void* clientData, void* block) {
  (void)clientData;
  free(block);
}

/* Japanese text in a font that is not embedded needs a large CMap. It must not turn into bullets. */
static void drawWithoutRoomForCMap(const char* name) {
  static uint8_t whole[3 * side * side], later[sizeof whole];
  static const char text[] = "BT /F 80 Tf 10 20 Td <82A0> Tj ET";
  FILE* file = fopen(name, "wb");
  CHECK(file);
  fprintf(file,
          "%%PDF-1.4\n1 0 obj <</Type /Catalog /Pages 2 0 R>> endobj\n"
          "2 0 obj <</Type /Pages /Count 1 /Kids [3 0 R] /MediaBox [0 0 %d %d]>> endobj\n"
          "3 0 obj <</Type /Page /Parent 2 0 R /Contents 4 0 R /Resources <</Font <</F 5 0 R>> >> >> endobj\n"
          "4 0 obj <</Length %zu>> stream\n%s\nendstream endobj\n"
          "5 0 obj <</Type /Font /Subtype /Type0 /BaseFont /Ryumin-Light /Encoding /90ms-RKSJ-H "
          "/DescendantFonts [<</Type /Font /Subtype /CIDFontType0 /BaseFont /Ryumin-Light "
          "/CIDSystemInfo <</Registry (Adobe) /Ordering (Japan1) /Supplement 2>> >>]>> endobj\n"
          "trailer <</Root 1 0 R>>\n",
          side, side, strlen(text), text);
  CHECK(!fclose(file));

  static const BXMemProcs memory = {.allocate = allocate, .free = release};
  TOVKInitRec start = {.size = sizeof start, .memory = &memory};
  CHECK(!TOVKInit(&start));
  BXPathName path = BXPathFromPlatformPath(name);
  PDDoc doc = openFile(path);
  /* Lowered after the document is open, so that the limit hits the drawing. The next try uses the
     same document and must recover. */
  largestBlock = 200000;
  CHECK(draw(doc, 0, later) == kBXErrOutOfMemory);
  largestBlock = SIZE_MAX;
  CHECK(!draw(doc, 0, later));
  PDDocClose(doc);
  BXFileSysReleasePathName(NULL, path);
  TOVKTerm();

  /* A fresh start of the library draws the reference, so that nothing kept from the failed try can
     affect it. */
  CHECK(!TOVKInit(&start));
  path = BXPathFromPlatformPath(name);
  doc = openFile(path);
  CHECK(!draw(doc, 0, whole) && !memcmp(later, whole, sizeof whole));
  BXFileSysReleasePathName(NULL, path);
  TOVKTerm();
}

int main(void) {
  static uint8_t whole[3 * side * side], first[sizeof whole], second[sizeof whole];
  char name[64];
  snprintf(name, sizeof name, "/tmp/failed-drawing-%d.pdf", (int)getpid());
  writeFile(name);
  TOVKInitRec start = {.size = sizeof start, .flags = kTOVKInitNoSystemFonts};
  CHECK(!TOVKInit(&start));
  BXPathName path = BXPathFromPlatformPath(name);
  /* Each page gets one round for each error code: round 3 fails page 1 with kBXErrOutOfMemory. */
  for (int32_t round = 0; round < 2 * pages; ++round) {
    const int32_t page = round / 2;
    failure = round % 2 ? kBXErrOutOfMemory : kBXErrFileIO;
    PDDoc doc = openFile(path);
    CHECK(!draw(doc, page, whole));
    PDDocClose(doc);
    int failures = 0;
    /* Fails the first read of the drawing, then the second and so on, until a drawing finishes
       before the failing read is reached. Each try opens the document anew, so that data held by
       an earlier one does not save reads. */
    for (int reads = 0, failed = 1; failed; ++reads) {
      doc = openFile(path);
      /* Set after opening, so that the reads of PDDocOpen do not count. */
      readsUntilFailure = reads;
      const BXErrorCode error = draw(doc, page, first);
      failed = readsUntilFailure < 0;
      /* If no read failed, the counter is still 0 or more and could make the second drawing fail. */
      readsUntilFailure = -1;
      CHECK(error == (failed ? failure : 0));
      CHECK(error || !memcmp(first, whole, sizeof whole));
      CHECK(!draw(doc, page, second) && !memcmp(second, whole, sizeof whole));
      PDDocClose(doc);
      failures += failed;
    }
    /* Without a single failure, the round would have tested nothing. */
    CHECK(failures > 0);
  }
  BXFileSysReleasePathName(NULL, path);
  TOVKTerm();
  /* Comes after TOVKTerm because it starts the library itself, with its own memory procedures. It
     overwrites the same file. */
  drawWithoutRoomForCMap(name);
  remove(name);
  return 0;
}
