/* Joins PDF files, or ranges of their pages, into one.
 *
 *     merge [--optimize] OUT FILE[:A-B]...
 */
#include "common.h"

typedef struct Job {
  bool optimize;
  const char* out;
  char** inputs; /* ends with NULL */
} Job;

/* `input` is a file name, which may end in a colon and a range of pages. */
static void appendFile(PDDoc target, char* input) {
  PageRange range = ALL_PAGES;
  char* colon = strrchr(input, ':');
  bool whole = !colon || !readPageRange(colon + 1, &range);
  if (!whole) *colon = '\0';
  PDDoc source = openDocument(input, NULL, true);
  range = pagesOf(source, range);
  PDDocInsertPages(target, kPDLastPage, source, range.first, range.last - range.first + 1,
                   kPDInsertThreads | (whole ? kPDInsertAll : 0), NULL, NULL, NULL, NULL);
  PDDocClose(source);
}

static void merge(void* data) {
  const Job* job = data;
  PDDoc target = PDDocCreate();
  for (char** input = job->inputs; *input; ++input) appendFile(target, *input);
  PDDocSaveParamsRec params = {.flags = kPDSaveFull};
  if (job->optimize)
    params.optimizations = kPDSaveMergeFonts | kPDSaveRemoveDuplicates | kPDSaveConsolidateBackgrounds;
  saveDocument(target, job->out, params);
  PDDocClose(target);
}

int main(int argc, char** argv) {
  Job job = {.optimize = argc > 1 && !strcmp(argv[1], "--optimize")};
  int first = job.optimize ? 2 : 1;
  if (argc < first + 2 || argv[first][0] == '-') {
    fputs("usage: merge [--optimize] OUT FILE[:A-B]...\n", stderr);
    return 2;
  }
  job.out = argv[first];
  job.inputs = argv + first + 1;
  return runWithLibrary(job.out, merge, &job);
}
