/* The library starts and stops: on threads in any order, more than once on a thread, and with too little
 * memory. */
#include <pthread.h>
#include <stdatomic.h>
#include <string.h>

#include "check.h"
#include "tovk/tovk.h"

/* Starts and stops the library under scarce memory, with odd records, from inside a stop, nested
   on one thread, on four threads at once, and with handles used on a thread without a start. The
   starts share this record. The first test puts counting allocators into it and they stay, so the
   later tests are counted too and main can check at the end that no block is left. That test must
   therefore run first. */
static TOVKInitRec record = {.size = sizeof record, .flags = kTOVKInitNoPlugIns};

/* ---- Memory that runs out ---- */

static long budget = -1; /* how many more blocks there are; -1: no end */
/* Atomic because the four threads allocate at once. The budget need not be: it changes only while
   a single thread runs. */
static atomic_long blocks;

static void* allocate(void* clientData, size_t size) {
  (void)clientData;
  if (budget == 0) return NULL;
  if (budget > 0) --budget;
  void* block = malloc(size);
  blocks += block != NULL;
  return block;
}

static void release(void* clientData, void* block) {
  (void)clientData;
  /* Freeing NULL is allowed and must not lower the count. */
  blocks -= block != NULL;
  free(block);
}

static void startsThatFail(void) {
  static const BXMemProcs procedures = {.allocate = allocate, .free = release};
  record.memory = &procedures;
  long most = 0;
  /* Grants 0 blocks, then 1, then 2, until a start succeeds, so each allocation of the start gets
     its turn to be the one refused. */
  for (long granted = 0;; ++granted) {
    budget = granted;
    const BXErrorCode error = TOVKInit(&record);
    /* Lifted before the checks and the stop, which may need memory themselves. */
    budget = -1;
    if (error == 0) break;
    CHECK(error == 0x40000002);
    CHECK(TOVKGetInitCount() == 0 && blocks == 0); /* all undone */
    /* Ends the test if no budget is ever enough. */
    CHECK(++most < 100000);
  }
  TOVKTerm();
  CHECK(blocks == 0);
}

/* ---- Odd records ---- */

/* What a client of a later version sends is longer, and what it does not know of is empty. */
static void records(void) {
  static const BXMemProcs half = {.allocate = allocate};
  static const char16_t* const folders[] = {NULL, u"", u"/nowhere"};
  struct {
    TOVKInitRec record;
    char more[100];
  } later = {.record = {.size = sizeof later,
                        .flags = kTOVKInitNoPlugIns,
                        .folders = (const char16_t**)folders,
                        .folderCount = 3}};
  /* These bytes lie within the stated size but past the known record, and the start must succeed
     all the same. */
  memset(later.more, 0xFF, sizeof later.more);
  CHECK(TOVKInit(&later.record) == 0);
  TOVKTerm();

  /* One byte too short, too long, and empty; the last has a good size but an allocator without a
     matching free. */
  const TOVKInitRec broken[] = {
      {.size = sizeof record - 1}, {.size = 0x40001}, {.size = 0}, {.size = sizeof record, .memory = &half}};
  for (size_t i = 0; i < sizeof broken / sizeof *broken; ++i) {
    TOVKInitRec each = broken[i];
    CHECK(TOVKInit(&each) == 0x40000003);
  }
  CHECK(TOVKInit(NULL) == 0x40000003 && TOVKGetInitCount() == 0);
}

/* ---- Starts from inside a stop ---- */

static BXErrorCode answer;
/* Serves as the destroy procedure of a table server, so it runs in the middle of TOVKTerm. */
static void startAgain(BXHFTServer server, void* clientData) {
  (void)server, (void)clientData;
  answer = TOVKInit(&record);
}

static void startsWhileStopping(void) {
  CHECK(TOVKInit(&record) == 0);
  BXHFTServerNew("Late", NULL, startAgain, NULL);
  TOVKTerm();
  /* The inner start must be refused without spoiling anything: the count is 0 and an ordinary
     start works again. */
  CHECK(answer == 0x40000001 && TOVKGetInitCount() == 0);
  CHECK(TOVKInit(&record) == 0);
  TOVKTerm();
}

/* ---- One thread ---- */

static char told[8];
static void tell(void* letter) { strncat(told, letter, 1); }

static void startsInside(void) {
  CHECK(TOVKGetVersion() == 0x70000 && TOVKGetInitCount() == 0);
  TOVKTerm(); /* without a start: nothing */
  pthread_key_t key;
  /* Without a start there is no data to hand out. */
  CHECK(TOVKInitThreadLocalData(&key, 100) == NULL);

  CHECK(TOVKInit(&record) == 0);
  BWExtensionMgrRegisterNotification(kBXNotifyLibraryWillFinishInit, NULL, (BXProcedure)tell, "f");
  BWExtensionMgrRegisterNotification(kBXNotifyLibraryDidInit, NULL, (BXProcedure)tell, "i");
  BWExtensionMgrRegisterNotification(kBXNotifyLibraryWillTerm, NULL, (BXProcedure)tell, "t");
  /* The second start on this thread raises the count and sends the notifications "f" and "i"
     again, here for the first time to these listeners. Each of the two stops sends "t", which
     gives "fitt". */
  CHECK(TOVKInit(&record) == 0 && TOVKGetInitCount() == 2);

  char* data = TOVKInitThreadLocalData(&key, 100);
  CHECK(data && data[99] == 0 && pthread_getspecific(key) == data);
  TOVKTerm();
  /* The inner stop already clears the thread's data, though one start still stands. */
  CHECK(TOVKGetInitCount() == 1 && pthread_getspecific(key) == NULL);
  TOVKTerm();
  CHECK(TOVKGetInitCount() == 0 && strcmp(told, "fitt") == 0);
}

/* ---- Several threads ---- */

static pthread_barrier_t together;

/* Each has its own names and its own tables, whatever the others do. */
static void work(int number) {
  char name[20];
  snprintf(name, sizeof name, "thread %d", number);
  const BXAtom atom = BXAtomFromString(name);
  CHECK(strcmp(BXAtomGetString(atom), name) == 0);
  CHECK(HFTGetVersion(TOVKGetCoreHFT()) == 0x50000);
}

/* Each thread waits in the rounds whose remainder by 4 is its number: thread 0 in rounds 0, 4, 8,
   12 and 16, thread 3 in 3, 7, 11, 15 and 19. All wait five times, so the barrier fills each time
   and the threads meet in different rounds. */
static void* run(void* argument) {
  const int number = *(int*)argument;
  pthread_barrier_wait(&together);
  for (int round = 0; round < 20; ++round) {
    CHECK(TOVKInit(&record) == 0);
    work(number);
    if (round % 4 == number)
      pthread_barrier_wait(&together); /* the others are stopped, or started, or between */
    work(number);
    TOVKTerm();
    /* The stop counts for this thread alone, even while others are started. */
    CHECK(TOVKGetCoreHFT() == NULL);
  }
  return NULL;
}

static void threads(void) {
  int numbers[] = {0, 1, 2, 3};
  pthread_t running[4];
  pthread_barrier_init(&together, NULL, 4);
  for (int i = 0; i < 4; ++i) CHECK(pthread_create(&running[i], NULL, run, &numbers[i]) == 0);
  /* The threads read numbers from this stack frame and use the barrier, so both must outlive them. */
  for (int i = 0; i < 4; ++i) pthread_join(running[i], NULL);
  pthread_barrier_destroy(&together);
}

/* ---- A thread that is not started ---- */

/* The garbage collectors of other languages free handles there, or when the library has stopped. */
static struct {
  PDDoc doc;
  BXCab cabinet;
  KelDoc objects;
  PDPage page;
  PDWordFinder finder;
  PDTextSelect selection;
} handles;

/* Every refusal here must leave its handle intact, because finalizers destroys the same handles
   properly afterwards. */
static void* finalize(void* unused) {
  CHECK_RAISES(kBXErrNotStarted, KelDocClose(handles.objects));
  CHECK_RAISES(kBXErrNotStarted, PDWordFinderDestroy(handles.finder));
  CHECK_RAISES(kBXErrNotStarted, PDTextSelectDestroy(handles.selection));
  CHECK_RAISES(kBXErrNotStarted, PDPageGetAnnotSequence(handles.page, KelNewNull()));
  CHECK_RAISES(kBXErrNotStarted, PDPageRelease(handles.page));

  /* These return errors instead of raising them. */
  TOVKPrintParamsRec print = {.size = sizeof print};
  BXFileSysItemPropsRec properties = {.size = sizeof properties};
  BRProfile gray; /* 'sGra' */
  BRTransform transform;
  CHECK(TOVKPrintDoc(handles.doc, &print) == kBXErrNotStarted);
  CHECK(BXFileSysConvertItemPropsToCab(handles.cabinet, &properties) == kBXErrNotStarted);
  CHECK(BXFileSysConvertCabToItemProps(&properties, handles.cabinet) == kBXErrNotStarted);
  /* A profile can be made and given up without a start, but a transform cannot. */
  CHECK(BRProfileFromCode(&gray, 0x73477261) == 0);
  CHECK(BRMakeColorTransform(&transform, gray, gray, 0) != 0);
  CHECK(BRUnReferenceProfile(gray) == 0);
  return unused;
}

static void finalizers(void) {
  CHECK(TOVKInit(&record) == 0);
  const PDDoc doc = handles.doc = PDDocCreate();
  const PDTextSelectRange none = {0};
  handles.cabinet = BXCabNew();
  handles.objects = KelDocCreate(0);
  handles.page = PDDocCreatePage(doc, kPDBeforeFirstPage, (BXFixedRect){0, 100 << 16, 100 << 16, 0});
  handles.finder = PDDocCreateWordFinderEx(doc, 0, true, NULL);
  handles.selection = PDTextSelectCreateRanges(handles.page, &none, 1);
  pthread_t other;
  CHECK(pthread_create(&other, NULL, finalize, NULL) == 0);
  /* The other thread must be done with the handles before they are destroyed. What was made from
     the page or the document then goes before it. */
  pthread_join(other, NULL);
  PDTextSelectDestroy(handles.selection);
  PDWordFinderDestroy(handles.finder);
  PDPageRelease(handles.page);
  KelDocClose(handles.objects);
  BXCabDestroy(handles.cabinet);
  PDDocClose(doc);
  TOVKTerm();
}

int main(void) {
  startsThatFail();
  records();
  startsWhileStopping();
  startsInside();
  threads();
  finalizers();
  CHECK(blocks == 0);
  return 0;
}
