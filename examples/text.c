/* Writes the text of a document to standard output: UTF-8, in reading order, a form feed after each page.
 *
 *     text [--password P] [--pages A-B] [--boxes] FILE
 *
 * With --boxes each word gets a line of its own: page, left, bottom, right, top, text. */
#include "common.h"

typedef struct Job {
  const char* file;
  const char* password;
  PageRange pages;
  bool boxes;

  PDWordFinder finder;
  int32_t page;
  Faults faults;
  char* text; /* UTF-16, high byte first */
  size_t length, capacity;
  bool failed;
} Job;

enum { longestWord = 256 };

static void makeRoom(Job* job, size_t bytes) {
  if (job->length + bytes <= job->capacity) return;
  size_t capacity = 2 * job->capacity + bytes;
  char* text = realloc(job->text, capacity);
  if (!text) BXRaise(kBXErrOutOfMemory);
  job->text = text;
  job->capacity = capacity;
}

static void appendUnit(Job* job, char high, char low) {
  job->text[job->length++] = high;
  job->text[job->length++] = low;
}

/* Without the hyphens that only join two lines. A control character stands for a glyph that has no text, and
 * is replaced. Leaves room for a separator. */
static void appendWord(Job* job, PDWord word) {
  char bytes[longestWord];
  uint16_t types[longestWord];
  int length = PDWordGetLength(word);
  PDWordGetString(word, bytes, longestWord);
  PDWordGetCharacterTypes(word, types, longestWord);
  makeRoom(job, longestWord + 2);
  for (int n = 0; n + 1 < length; n += 2) {
    if (types[n] & kPDCharTypeIgnorable || !(bytes[n] || bytes[n + 1])) continue;
    if (!bytes[n] && (unsigned char)bytes[n + 1] < ' ')
      appendUnit(job, '\xFF', '\xFD');
    else
      appendUnit(job, bytes[n], bytes[n + 1]);
  }
}

static void writeText(Job* job) {
  if (job->length == 0) return;
  BXText text = BXTextFromSizedUnicode(job->text, kBXTextUTF16BE, (int32_t)job->length);
  char* utf8 = BXTextGetUnicodeCopy(text, kBXTextUTF8);
  replaceRadicals(utf8);
  fputs(utf8, stdout);
  BXfree(utf8);
  BXTextDestroy(text);
  job->length = 0;
}

/* Punctuation and ideographs are words of their own, with nothing between them and their neighbors. */
static BXBool gatherWord(PDWordFinder finder, PDWord word, int32_t page, void* data) {
  (void)finder;
  (void)page;
  appendWord(data, word);
  if (PDWordGetAttrEx(word, 1) & kPDWordLastOnLine)
    appendUnit(data, 0, '\n');
  else if (PDWordGetAttrEx(word, 2) & kPDWordBeforeSpaceOrGap)
    appendUnit(data, 0, ' ');
  return true;
}

static void widen(BXFixedRect* box, BXFixedPoint point) {
  if (point.h < box->left) box->left = point.h;
  if (point.h > box->right) box->right = point.h;
  if (point.v < box->bottom) box->bottom = point.v;
  if (point.v > box->top) box->top = point.v;
}

static BXBool writeWordWithBox(PDWordFinder finder, PDWord word, int32_t page, void* data) {
  (void)finder;
  BXFixedQuad quad;
  PDWordGetNthQuad(word, 0, &quad);
  BXFixedRect box = {quad.p0.h, quad.p0.v, quad.p0.h, quad.p0.v};
  widen(&box, quad.p1);
  widen(&box, quad.p2);
  widen(&box, quad.p3);
  printf("%d %.2f %.2f %.2f %.2f ", page + 1, BXFixedToFloat(box.left), BXFixedToFloat(box.bottom),
         BXFixedToFloat(box.right), BXFixedToFloat(box.top));
  appendWord(data, word);
  writeText(data);
  putchar('\n');
  return true;
}

static void readPage(void* data) {
  Job* job = data;
  job->length = 0;
  PDWordFinderEnumVisibleWords(job->finder, job->page, NULL, job->boxes ? writeWordWithBox : gatherWord, job);
  writeText(job);
}

static void readDocument(void* data) {
  Job* job = data;
  PDDoc doc = openDocument(job->file, job->password, true);
  if (PDDocPermRequest(doc, kPDPermObjDocument, kPDPermOprExport, NULL) != 0) BXRaise(kBXErrNotPermitted);

  PageRange range = pagesOf(doc, job->pages);
  /* Ligatures are spelled out, but in French these two are letters: they are replaced by themselves. */
  static const uint16_t letters[] = {0x152, 0x152, 0, 0x153, 0x153, 0};
  PDWordFinderOptionsRec options = {.size = sizeof options,
                                    .noXYSortTable = true,
                                    .noStyleInfo = true,
                                    .noCharOffsetInfo = true,
                                    .decompositionTable = letters,
                                    .decompositionTableBytes = sizeof letters};
  job->finder = PDDocCreateWordFinderEx(doc, 0, true, &options);
  BXRegisterWarningHandler(reportFault, kBXWarningContent, &job->faults);
  for (job->page = range.first; job->page <= range.last; ++job->page) {
    job->faults = (Faults){job->file, job->page, 0};
    BXErrorCode error = attempt(readPage, job);
    if (error) {
      reportPage(job->file, job->page, error);
      job->failed = true;
    }
    if (!job->boxes) putchar('\f');
  }
  PDWordFinderDestroy(job->finder);
  PDDocClose(doc);
}

static bool readOptions(int count, char** arguments, Job* job) {
  int n = 1;
  for (; n < count - 1; ++n) {
    const char* option = arguments[n];
    if (!strcmp(option, "--boxes"))
      job->boxes = true;
    else if (!strcmp(option, "--password"))
      job->password = arguments[++n];
    else if (strcmp(option, "--pages") || !readPageRange(arguments[++n], &job->pages))
      return false;
  }
  job->file = arguments[n];
  return n == count - 1;
}

int main(int count, char** arguments) {
  Job job = {.pages = ALL_PAGES};
  if (!readOptions(count, arguments, &job)) {
    fprintf(stderr, "usage: text [--password P] [--pages A-B] [--boxes] FILE\n");
    return 2;
  }
  int status = runWithLibrary(job.file, readDocument, &job);
  free(job.text);
  return status || job.failed;
}
