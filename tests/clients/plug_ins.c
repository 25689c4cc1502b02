/* Plug-ins are found beside the program, start in order, build on each other, and are gone after the stop. */
#include <dlfcn.h>
#include <string.h>
#include <unistd.h>

#include "check.h"
#include "tovk/tovk.h"

/* Starts the library with six plug-ins beside the program and compares what happened with an exact
   text. The reporter callbacks and the close notification append to this buffer, which is emptied
   before each stretch that is compared. Starts with too little memory come first, then a full
   start whose tables, handlers and counts are examined, then its stop, and last a start without
   plug-ins. */
static char steps[2000];

/* Reports a phase before its outcome is known, so a failure adds a second line after this one. The
   name is that of the file, as in "maker.ppi 0", not the "TEST:maker" of the handshake. */
static void before(BXExtension extension, int32_t phase, void* clientData) {
  (void)clientData;
  char name[40], step[50];
  BXExtensionGetName(extension, name, sizeof name);
  snprintf(step, sizeof step, "%s %d\n", name, phase);
  strcat(steps, step);
}

static void failed(BXExtension extension, int32_t phase, BXErrorCode error, void* clientData) {
  (void)clientData;
  char name[40], step[60];
  BXExtensionGetName(extension, name, sizeof name);
  snprintf(step, sizeof step, "%s %d failed: %x\n", name, phase, error);
  strcat(steps, step);
}

static void closed(PDDoc doc, void* clientData) {
  (void)doc, (void)clientData;
  strcat(steps, "closed\n");
}

static BXBool count(BXExtension extension, void* number) {
  (void)extension;
  ++*(int*)number;
  return 1;
}

/* Fetches the table anew and calls through entry 1, so it reaches whatever procedure stands there
   now, replacements included. The cast restores the real signature. */
static int twice(int number) {
  HFT numbers = BXGetHFTByNameAndVersion(BXAtomFromString("Numbers"), 1);
  CHECK(numbers);
  return ((int (*)(int))numbers[1])(number);
}

/* Returns 0 if the entry returns, or the code it raised: a raise comes back through _setjmp with a
   nonzero value. The frame lives on this stack, so it must be popped before a normal return. */
static BXErrorCode errorOf(HFT table, int32_t selector) {
  BXExceptionFrame frame;
  BXPushExceptionFrame(&frame, NULL);
  if (_setjmp(frame.jump) == 0) {
    table[selector]();
    BXPopExceptionFrame();
    return 0;
  }
  return frame.code;
}

static uint32_t authorize(PDDoc doc, const void* authData, uint32_t wanted) {
  (void)doc, (void)authData;
  return wanted;
}

static void tables(void) {
  HFT support = BXGetHFTByNameAndVersion(BXAtomFromString("PellSupport"), 0x20000);
  /* A request names the least version wanted: 0x20000 and 0x70000 both give the 0x70000 table,
     while 0x70001 gives none. */
  CHECK(support && HFTGetVersion(support) == 0x70000);
  CHECK(support == BXGetHFTByNameAndVersion(BXAtomFromString("PellSupport"), 0x70000));
  CHECK(!BXGetHFTByNameAndVersion(BXAtomFromString("PellSupport"), 0x70001));
  /* Compared as a signed number this would be -1 and would pass. */
  CHECK(!BXGetHFTByNameAndVersion(BXAtomFromString("PellSupport"), 0xFFFFFFFF));
  CHECK(support[10] == (BXProcedure)HFTReplaceEntry);

  /* These have a function for every selector. One would be unset that has another name in the library. */
  static const struct {
    const char* server;
    int32_t selectors;
  } complete[] = {{"Core", 14}, {"PellSupport", 119}, {"BXExtra", 146}, {"BXExternalWarningHandler", 4}};
  /* The procedure that fills an unset entry, known by its address. The last check of this function
     calls it and expects 0x400B0007. */
  const BXProcedure unset = BXGetHFTByNameAndVersion(BXAtomFromString("TOVKPriv"), 0)[10];
  for (size_t i = 0; i < sizeof complete / sizeof *complete; ++i) {
    HFT table = BXGetHFTByNameAndVersion(BXAtomFromString(complete[i].server), 0);
    for (int32_t selector = 1; selector <= complete[i].selectors; ++selector) {
      if (table[selector] == unset) fprintf(stderr, "%s %d is unset\n", complete[i].server, selector);
      CHECK(table[selector] != unset);
    }
  }

  BXExceptionFrame frame;
  BXPushExceptionFrame(&frame, NULL);
  if (_setjmp(frame.jump) == 0) {
    /* This entry is not replaceable, so the call must raise. If it returns, the next line fails,
       as the negation of a string literal is 0. */
    HFTReplaceEntry(support, 10, (BXProcedure)twice, 0);
    CHECK(!"replaced");
  }
  CHECK(frame.code == 0x400B0006);
  CHECK(errorOf(BXGetHFTByNameAndVersion(BXAtomFromString("TOVKPriv"), 0), 10) == 0x400B0007);
}

static void start(uint32_t flags) {
  const BXExtensionPhaseReporter reporter = {before, failed, NULL};
  TOVKInitRec record = {.size = sizeof record, .flags = flags, .plugInReporter = &reporter};
  /* The callbacks append with strcat, so the old text must go first. */
  steps[0] = 0;
  CHECK(TOVKInit(&record) == 0);
}

/* RTLD_NOLOAD gives a handle only for a module that is already in the process, so asking loads
   nothing. A handle that is given counts as one more reference, and without dlclose the question
   itself would keep the plug-in loaded. */
static int isLoaded(void) {
  char path[1000];
  /* readlink writes no terminator. The 50 bytes held back leave room for it and for the path that
     replaces the program's name. */
  const ssize_t length = readlink("/proc/self/exe", path, sizeof path - 50);
  CHECK(length > 0);
  path[length] = 0;
  strcpy(strrchr(path, '/'), "/pdfplug_ins/maker.ppi");
  void* module = dlopen(path, RTLD_NOW | RTLD_NOLOAD);
  if (module) dlclose(module);
  return module != NULL;
}

/* Whatever the library cannot have memory for, it leaves no plug-in behind. */
static long budget = -1;

/* A budget of 2 gives two blocks and then NULL; -1 gives blocks without end. */
static void* allocate(void* clientData, size_t size) {
  (void)clientData;
  if (budget == 0) return NULL;
  if (budget > 0) --budget;
  return malloc(size);
}

static void release(void* clientData, void* block) {
  (void)clientData;
  free(block);
}

static void startsThatFail(void) {
  static const BXMemProcs procedures = {.allocate = allocate, .free = release};
  TOVKInitRec record = {.size = sizeof record, .memory = &procedures};
  for (long granted = 0;; ++granted) {
    budget = granted;
    const BXErrorCode error = TOVKInit(&record);
    const long left = budget;
    budget = -1;
    if (!error) TOVKTerm();
    CHECK(!isLoaded());
    /* A start may succeed with its budget used up, which does not show whether a block was
       refused. Something left over shows that none was, so larger budgets would try nothing new. */
    if (left > 0) break;
  }
}

int main(void) {
  startsThatFail();
  start(0);
  /* Phase 0 runs for all six before phase 1, which only "maker" has, and phase 2. A taken name, an
     old protocol version and a second phase that returns 0 each end a plug-in with a code of its
     own, and it gets no later phase. */
  CHECK(strcmp(steps,
               "tovkibpi.ppi 0\nfails.ppi 0\nmaker.ppi 0\nnamesake.ppi 0\nnamesake.ppi 0 failed: 400b0005\n"
               "old.ppi 0\nold.ppi 0 failed: 400b0003\nreplacer.ppi 0\n"
               "maker.ppi 1\ntovkibpi.ppi 2\nfails.ppi 2\nfails.ppi 2 failed: 400b0004\nreplacer.ppi 2\n") ==
        0);
  int all = 0, living = 0;
  BXEnumExtensions(count, &all, 0);
  BXEnumExtensions(count, &living, 1);
  CHECK(all == 6 && living == 3 && isLoaded());

  /* "replacer" adds 1 to what "maker" answers. What "fails" put in between went with it, as did its
   * annotation handlers. */
  CHECK(twice(20) == 41);
  CHECK(!PDGetAnnotHandlerByName(BXAtomFromString("TEST_Gone")));
  CHECK(PDGetAnnotHandlerByName(BXAtomFromString("Link")));
  CHECK(!BXGetWarningHandlerMask((BXWarningProc)abort, NULL));
  static const PDCryptHandlerRec security = {.size = sizeof security, .authorize = authorize};
  PDRegisterCryptHandler(&security, "TEST_Gone"); /* the name is free */
  tables();

  /* A document that is left open is closed while the plug-ins are still there. */
  PDDocCreate();
  BWExtensionMgrRegisterNotification(kBXNotifyDocDidClose, NULL, (BXProcedure)closed, NULL);
  steps[0] = 0;
  HFT numbers = BXGetHFTByNameAndVersion(BXAtomFromString("Numbers"), 1);
  /* "maker" fills entry 1 alone, so entry 2 is still unset. */
  CHECK(errorOf(numbers, 2) == 0x400B0007);
  TOVKTerm();
  CHECK(strcmp(steps, "closed\nmaker.ppi 4\nreplacer.ppi 4\ntovkibpi.ppi 4\n") == 0);
  CHECK(!isLoaded());

  start(kTOVKInitNoPlugIns);
  CHECK(steps[0] == 0 && !BXGetHFTByNameAndVersion(BXAtomFromString("TovkLibrary"), 0));
  TOVKTerm();
  return 0;
}
