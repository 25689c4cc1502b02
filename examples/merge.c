/* Joins PDF files, or ranges of their pages, into one.
 *
 *     merge [--watermark TEXT] [--optimize] OUT FILE[:A-B]...
 */
#include "common.h"

/* Joins page ranges of several PDF files into a new document and saves it once at the end. main
   collects the options, and merge calls appendFile for the inputs in the order given, then adds
   the watermark and saves. The Job gathers the compression bits of the sources on the way. Its
   `current` is also the name that main gives to runWithLibrary, so merge rewrites it before each
   step that can fail on another file. */
typedef struct Job {
  const char* watermark; /* NULL: none */
  bool optimize;
  const char* out;
  char** inputs;              /* ends with NULL */
  uint32_t compression;       /* object streams, if a file has them */
  char current[FILENAME_MAX]; /* the file that an error is reported for */
} Job;

typedef struct Insertion {
  PDDoc target, source;
  PageRange range;
  uint16_t flags;
} Insertion;

static void insertPages(void* data) {
  const Insertion* it = data;
  /* Inserting behind the last page keeps the order of the command line. Both ends belong to the
     range: indexes 2 to 4 are 4 - 2 + 1 = 3 pages. */
  PDDocInsertPages(it->target, kPDLastPage, it->source, it->range.first, it->range.last - it->range.first + 1,
                   it->flags, NULL, NULL, NULL, NULL);
}

/* `input` is a file name, which may end in a colon and a range of pages. */
static void appendFile(Job* job, PDDoc target, char* input) {
  PageRange range = ALL_PAGES;
  char* colon = strrchr(input, ':');
  /* A colon without a readable range behind it is taken as part of the file name, and the whole
     file is used. */
  bool whole = !colon || !readPageRange(colon + 1, &range);
  /* Cuts the argument itself: "a.pdf:2-3" becomes "a.pdf". merge has copied it to `current`
     before, still with its range. */
  if (!whole) *colon = '\0';
  PDDoc source = openDocument(input, NULL, true);
  job->compression |= compressionOf(source);
  Insertion insertion = {target, source, pagesOf(source, range),
                         kPDInsertThreads | (whole ? kPDInsertAll : 0)};
  const int32_t pagesBefore = PDDocGetNumPages(target);
  const BXErrorCode error = attempt(insertPages, &insertion);
  /* An unchanged page count means that nothing arrived, so the merge is given up. */
  if (error && PDDocGetNumPages(target) == pagesBefore) BXRaise(error);
  if (error) { /* damaged tags or bookmarks, say, cost no page */
    report(input, error);
    fprintf(stderr, "%s: its pages are merged, but not all that belongs to them\n", input);
  }
  PDDocClose(source);
}

static void addWatermark(PDDoc doc, const char* utf8) {
  PDEFontAttrs helvetica = {.name = BXAtomFromString("Helvetica")};
  PDWatermarkTextParamsRec text = {.size = sizeof text,
                                   .text = BXTextFromUnicode(utf8, kBXTextUTF8),
                                   .font = PDFindSysFont(&helvetica, sizeof helvetica, 0),
                                   .fontSize = 72 << 16};
  PDWatermarkParamsRec params = {
      .size = sizeof params, .lastPage = kPDLastPage, .onTop = true, .rotation = 45, .opacity = 0.25f};
  PDDocAddWatermarkFromText(doc, &text, &params);
  BXTextDestroy(text.text);
}

static void merge(void* data) {
  Job* job = data;
  PDDoc target = PDDocCreate();
  for (char** input = job->inputs; *input; ++input) {
    snprintf(job->current, sizeof job->current, "%s", *input);
    appendFile(job, target, *input);
  }
  snprintf(job->current, sizeof job->current, "%s", job->out);
  /* Comes after the last input, so that the pages of all files are there to be marked. */
  if (job->watermark) addWatermark(target, job->watermark);
  PDDocSaveParamsRec params = {.flags = kPDSaveFull, .compression = job->compression};
  if (job->optimize)
    params.optimizations = kPDSaveMergeFonts | kPDSaveRemoveDuplicates | kPDSaveConsolidateBackgrounds;
  saveDocument(target, job->out, params);
  PDDocClose(target);
}

int main(int argc, char** argv) {
  Job job = {0};
  int first = 1;
  for (; first + 1 < argc; ++first) {
    if (!strcmp(argv[first], "--optimize"))
      job.optimize = true;
    else if (!strcmp(argv[first], "--watermark"))
      job.watermark = argv[++first];
    else
      break;
  }
  /* At least OUT and one input must be left. A dash here is an option that the loop did not know. */
  if (argc < first + 2 || argv[first][0] == '-') {
    fputs("usage: merge [--watermark TEXT] [--optimize] OUT FILE[:A-B]...\n", stderr);
    return 2;
  }
  job.out = argv[first];
  job.inputs = argv + first + 1;
  return runWithLibrary(job.current, merge, &job);
}
