/* Takes every page of a document apart into elements, forms too, and writes it anew. The document looks the
 * same afterwards; an editor would change the elements in between.
 *
 *     rewrite [--password P] FILE OUT
 *
 * Damaged operators are reported and left out, as viewers leave them out. A page or form that cannot be taken
 * apart even so stays as it was; that is reported too, and the exit status is 1. An entry of the page
 * tree that is no page has no content to rewrite, and is only reported, unless there is no page at all. */
#include "common.h"

enum { deepestForm = 64 };

typedef struct Job {
  const char *file, *out, *password;
  PDDoc doc;
  int32_t page;
  bool failed;
  unsigned char* formsDone; /* by object number: many pages may paint one form */
  size_t formsDoneSize;
} Job;

static void complain(Job* job, BXErrorCode error) {
  if (!error) return;
  reportPage(job->file, job->page, error);
  job->failed = true;
}

/* Calls `parse`, and if that fails calls it again with repairs allowed. Raises when both fail. */
static void parseOrRepair(Job* job, void (*parse)(void* data), void* data) {
  BXErrorCode damage = attempt(parse, data);
  if (!damage) return;
  const uint16_t on = 1, off = 0;
  BXAtom key = BXAtomFromString("RepairContent");
  PDEPrefSet(key, &on);
  BXErrorCode error = attempt(parse, data);
  PDEPrefSet(key, &off);
  if (error) BXRaise(error);
  char message[256];
  fprintf(stderr, "%s: page %d: repaired: %s\n", job->file, job->page + 1,
          BXGetErrorString(damage, message, sizeof message));
}

/* ---- Forms ---- */

typedef struct FormWork {
  Job* job;
  PDEForm form;
  int depth;
  PDEContent content;
} FormWork;

static void rewriteForms(Job* job, PDEContent content, int depth);

static bool isNewForm(Job* job, KelObj stream) {
  size_t number = (size_t)KelObjGetID(stream);
  if (number >= job->formsDoneSize) {
    size_t size = 2 * number + 1;
    unsigned char* grown = realloc(job->formsDone, size);
    if (!grown) BXRaise(kBXErrOutOfMemory);
    memset(grown + job->formsDoneSize, 0, size - job->formsDoneSize);
    job->formsDone = grown;
    job->formsDoneSize = size;
  }
  bool isNew = !job->formsDone[number];
  job->formsDone[number] = true;
  return isNew;
}

static void parseForm(void* data) {
  FormWork* work = data;
  work->content = PDEFormGetContent(work->form);
}

static void rewriteForm(void* data) {
  FormWork* work = data;
  KelObj stream;
  PDEFormGetKelObj(work->form, &stream);
  if (!isNewForm(work->job, stream)) return;
  if (work->depth > deepestForm) BXRaise(kBXErrTooComplex);
  parseOrRepair(work->job, parseForm, work);
  rewriteForms(work->job, work->content, work->depth + 1);

  /* Setting the content fits the BBox to the elements, but the old one may have cut some of them off. */
  BXAtom key = BXAtomFromString("BBox");
  KelObj box = KelDictGet(stream, key);
  PDEFormSetContent(work->form, work->content);
  KelDictPut(stream, key, box);
}

static void rewriteForms(Job* job, PDEContent content, int depth) {
  for (int32_t i = 0, count = PDEContentGetNumElems(content); i < count; ++i) {
    PDEElement element = PDEContentGetElem(content, i);
    int32_t type = PDEObjectGetType((PDEObject)element);
    if (type == kPDEContainer) rewriteForms(job, PDEContainerGetContent((PDEContainer)element), depth);
    if (type != kPDEForm) continue;
    FormWork work = {job, (PDEForm)element, depth, NULL};
    complain(job, attempt(rewriteForm, &work));
    PDERelease((PDEObject)work.content);
  }
}

/* ---- Pages ---- */

typedef struct PageWork {
  Job* job;
  PDPage page;
  PDEContent content;
} PageWork;

static void parsePage(void* data) {
  PageWork* work = data;
  work->content = PDPageAcquirePDEContent(work->page, NULL);
  if (work->content) return;
  KelObj page = PDPageGetKelObj(work->page);
  PDERelease((PDEObject)PDEContentCreateFromKelObj(&page, NULL)); /* parsing it this way raises the reason */
  BXRaise(kBXErrInternal);
}

static void rewritePage(void* data) {
  PageWork* work = data;
  work->page = PDDocAcquirePage(work->job->doc, work->job->page);
  parseOrRepair(work->job, parsePage, work);
  rewriteForms(work->job, work->content, 0);
  PDPageSetPDEContentCanRaise(work->page, NULL);
}

static void rewriteDocument(void* data) {
  Job* job = data;
  const uint16_t on = 1;
  PDEPrefSet(BXAtomFromString("OptimizeForSpeed"), &on);
  job->doc = openDocument(job->file, job->password, true);
  PageRange pages = pagesOf(job->doc, ALL_PAGES);
  int32_t missing = 0;
  for (job->page = pages.first; job->page <= pages.last; ++job->page) {
    showProgress(job->page, pages);
    PageWork work = {job, NULL, NULL};
    BXErrorCode error = attempt(rewritePage, &work);
    if (error == kBXErrNoPage && !work.page) {
      reportPage(job->file, job->page, error);
      ++missing;
    } else {
      complain(job, error);
    }
    if (!work.page) continue;
    PDPageReleasePDEContent(work.page, NULL);
    PDPageRelease(work.page);
  }
  if (missing > 0 && missing == PDDocGetNumPages(job->doc)) job->failed = true;
  const uint32_t compression = compressionOf(job->doc);
  saveDocument(job->doc, job->out, (PDDocSaveParamsRec){.flags = kPDSaveFull, .compression = compression});
}

int main(int count, char** arguments) {
  Job job = {0};
  if (count == 5 && !strcmp(arguments[1], "--password")) {
    job.password = arguments[2];
  } else if (count != 3) {
    fputs("usage: rewrite [--password P] FILE OUT\n", stderr);
    return 2;
  }
  job.file = arguments[count - 2];
  job.out = arguments[count - 1];
  int status = runWithLibrary(job.file, rewriteDocument, &job);
  free(job.formsDone);
  return status || job.failed;
}
