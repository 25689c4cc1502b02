/* Lists the layers of a document, or keeps some of them for good and deletes the others.
 *
 *     layers FILE                       lists the layers, and whether each is shown at first
 *     layers FILE OUTPUT [NAME ...]     writes a file without layers that shows only the named ones
 */
#include "common.h"

typedef struct Job {
  const char* input;
  const char* output; /* NULL: only list */
  char** names;       /* ends with NULL */
} Job;

/* Free the result with BXfree. */
static char* nameOf(PDOCG group) {
  BXText text = PDOCGGetName(group);
  char* name = BXTextGetUnicodeCopy(text, kBXTextUTF8);
  BXTextDestroy(text);
  return name;
}

static void list(PDDoc doc, const PDOCG* groups) {
  for (; *groups; ++groups) {
    char* name = nameOf(*groups);
    printf("%-3s  %s\n", PDOCGGetCurrentState(*groups, PDDocGetOCContext(doc)) ? "on" : "off", name);
    BXfree(name);
  }
}

/* Several layers may have the same name. Returns whether any has. */
static bool switchOn(const char* wanted, const PDOCG* groups, PDOCContext context) {
  bool found = false;
  for (; *groups; ++groups) {
    char* name = nameOf(*groups);
    if (strcmp(name, wanted) == 0) {
      PDOCGSetCurrentState(*groups, context, true);
      found = true;
    }
    BXfree(name);
  }
  return found;
}

static void keep(PDDoc doc, const PDOCG* groups, const Job* job) {
  PDOCContext context = PDOCContextNewWithInitialState(doc);
  for (const PDOCG* group = groups; *group; ++group) PDOCGSetCurrentState(*group, context, false);
  for (char** name = job->names; *name; ++name) {
    if (switchOn(*name, groups, context)) continue;
    fprintf(stderr, "%s: there is no layer \"%s\"\n", job->input, *name);
    BXRaise(kBXErrBadParameter);
  }
  PDDocFlattenOC(doc, context);
  PDOCContextFree(context);
  if (PDDocHasOC(doc)) BXRaise(kBXErrNotPermitted);
  saveDocument(doc, job->output, (PDDocSaveParamsRec){.flags = kPDSaveFull});
}

static void run(void* data) {
  const Job* job = data;
  PDDoc doc = openDocument(job->input, NULL, true);
  PDOCG* groups = PDDocGetOCGs(doc);
  if (job->output) {
    keep(doc, groups, job);
  } else {
    list(doc, groups);
  }
  BXfree(groups);
}

int main(int argc, char** argv) {
  if (argc < 2) {
    fputs("usage: layers FILE [OUTPUT [NAME ...]]\n", stderr);
    return 2;
  }
  Job job = {argv[1], argv[2], argc > 2 ? argv + 3 : NULL};
  return runWithLibrary(job.input, run, &job);
}
