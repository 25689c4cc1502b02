/* A save for which there is not enough memory can be repeated when there is, and loses nothing. */
#include <string.h>
#include <unistd.h>

#include "check.h"
#include "tovk/tovk.h"

static long calls, firstFailure = -1; /* allocations from this one on fail; -1: none */

static void* allocate(void* unused, size_t size) {
  (void)unused;
  return firstFailure >= 0 && calls++ >= firstFailure ? NULL : malloc(size);
}

static void release(void* unused, void* block) {
  (void)unused;
  free(block);
}

static BXErrorCode save(PDDoc doc, BXPathName path) {
  BXExceptionFrame frame;
  BXPushExceptionFrame(&frame, NULL);
  if (_setjmp(frame.jump) != 0) return frame.code;
  PDDocSave(doc, kPDSaveFull, path, NULL, NULL, NULL);
  BXPopExceptionFrame();
  return 0;
}

/* Lets the first save have so many allocations. Returns whether it failed. */
static bool saveTwice(BXPathName path, long failure) {
  PDDoc doc = PDDocCreate();
  PDPageRelease(PDDocCreatePage(doc, kPDLastPage, (BXFixedRect){0, 100 << 16, 100 << 16, 0}));
  PDDocSetInfo(doc, "Title", "A title", 7);
  calls = 0;
  firstFailure = failure;
  const BXErrorCode first = save(doc, path);
  CHECK(first == 0 || first == kBXErrOutOfMemory);
  firstFailure = -1;
  CHECK(save(doc, path) == 0);
  PDDocClose(doc);

  char title[20];
  doc = PDDocOpen(path, NULL, NULL, false);
  CHECK(PDDocGetNumPages(doc) == 1);
  CHECK(PDDocGetInfo(doc, "Title", title, sizeof title) == 7 && !strcmp(title, "A title"));
  PDDocClose(doc);
  return first != 0;
}

int main(void) {
  static const BXMemProcs memory = {.allocate = allocate, .free = release};
  char name[64];
  snprintf(name, sizeof name, "/tmp/repeated-save-%d.pdf", (int)getpid());
  long failures = 0;
  for (bool failed = true; failed; ++failures) {
    TOVKInitRec start = {.size = sizeof start, .flags = kTOVKInitNoSystemFonts, .memory = &memory};
    CHECK(!TOVKInit(&start));
    BXPathName path = BXPathFromPlatformPath(name);
    failed = saveTwice(path, failures);
    BXFileSysReleasePathName(NULL, path);
    TOVKTerm();
  }
  CHECK(failures > 1);
  remove(name);
  return 0;
}
