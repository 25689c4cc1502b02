/* Prints the logical structure of a tagged document as an indented tree.
 *
 *     structure FILE [PASSWORD]
 */
#include "common.h"

/* A damaged tree may lead in circles. */
enum { maxDepth = 200, maxKids = 10000000 };

/* Handed through every callback as a void pointer; one instance lives in main and is shared by the
   whole walk. */
typedef struct Job {
  const char* file;
  const char* password;
  PDSRoleMap roleMap;
  /* roleMap is filled in only when this is true, so test it before any look-up. */
  bool hasRoleMap;
  /* A budget for the whole tree, not for one level: once it is zero, the loops at all depths end. */
  int32_t kidsLeft;
} Job;

/* One kid of the root or of an element. */
typedef struct Kid {
  Job* job;
  KelObj parent;
  int32_t index;
  int depth;
} Kid;

/* Declared ahead because elements and their kids print each other in turn. */
static void printKids(Job* job, KelObj parent, int32_t count, int depth);

static void printAlt(PDSElement element) {
  /* The first call only measures. An absent or empty text, and a failed allocation, print nothing
     at all. */
  int32_t length = PDSElementGetAlt(element, NULL);
  char* alt = length > 0 ? malloc((size_t)length + 1) : NULL;
  if (!alt) return;
  PDSElementGetAlt(element, alt);
  fputs(" \"", stdout);
  printPDFText(alt, length);
  fputs("\"", stdout);
  free(alt);
}

static void printElement(Job* job, PDSElement element, int depth) {
  BXAtom type = PDSElementGetType(element);
  BXAtom role = job->hasRoleMap ? PDSRoleMapGetDirectMap(job->roleMap, type) : BXAtomNull;
  /* An empty string padded to a width makes the indent: depth 3 gives six spaces. */
  printf("%*s%s", 2 * depth, "", BXAtomGetString(type));
  if (role != BXAtomNull && role != type) printf(" -> %s", BXAtomGetString(role));
  printAlt(element);
  printf("\n");
  printKids(job, element, PDSElementGetNumKids(element), depth + 1);
}

static void printKid(void* data) {
  const Kid* place = data;
  KelObj kid;
  /* At depth 0 the parent is the tree root, which has its own call for kids; deeper parents are
     elements. */
  if (place->depth == 0) {
    PDSTreeRootGetKid(place->parent, place->index, &kid);
    printElement(place->job, kid, 0);
    return;
  }
  PDSMCInfo info = {.size = sizeof info};
  BXAtom kind = PDSElementGetKidWithMCInfo(place->parent, place->index, &kid, &info, NULL, NULL);
  if (kind == BXAtomFromString("StructElem")) {
    printElement(place->job, kid, place->depth);
  } else if (kind == BXAtomFromString("MC")) {
    printf("%*s(content %d %son page %d)\n", 2 * place->depth, "", info.mcid, info.inPage ? "" : "of a form ",
           PDPageNumFromKelObj(info.page) + 1);
  } else {
    printf("%*s(object %d)\n", 2 * place->depth, "", KelObjIsIndirect(kid) ? KelObjGetID(kid) : 0);
  }
}

/* A kid that cannot be read costs only its own line. */
static void printKids(Job* job, KelObj parent, int32_t count, int depth) {
  for (int32_t i = 0; i < count && job->kidsLeft > 0; ++i) {
    /* At depth 200 the budget drops to zero: this kid still gets its line, but its own kids and
       the remaining ones of all callers are skipped. */
    job->kidsLeft = depth < maxDepth ? job->kidsLeft - 1 : 0;
    Kid kid = {job, parent, i, depth};
    if (attempt(printKid, &kid)) printf("%*s(damaged)\n", 2 * depth, "");
  }
}

static void printStructure(void* data) {
  Job* job = data;
  PDDoc doc = openDocument(job->file, job->password, true);
  PDSTreeRoot root;
  if (!PDDocGetStructTreeRoot(doc, &root)) {
    puts("The document has no logical structure.");
    return;
  }
  job->hasRoleMap = PDSTreeRootGetRoleMap(root, &job->roleMap);
  printKids(job, root, PDSTreeRootGetNumKids(root), 0);
  /* The lines printed so far stay; the error tells the caller that the walk used up its budget. */
  if (job->kidsLeft == 0) BXRaise(kBXErrBadStructure);
}

int main(int argc, char** argv) {
  if (argc < 2 || argc > 3) {
    fputs("usage: structure FILE [PASSWORD]\n", stderr);
    return 2;
  }
  /* With one argument argv[2] is the null pointer that ends argv, so the password is then null. */
  Job job = {.file = argv[1], .password = argv[2], .kidsLeft = maxKids};
  return runWithLibrary(job.file, printStructure, &job);
}
