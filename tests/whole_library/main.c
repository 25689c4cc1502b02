/* Ways to make the journey:
 *
 *     whole-library once|threads|repeated|failing-once|failing-for-good PREFIX [FIRST [STEP]]
 *
 * The failing ones refuse the allocator's call number FIRST, then that STEP calls later, and so on. */
#include <malloc.h>
#include <stdatomic.h>
#include <string.h>

#include "../clients/check.h"
#include "journey.h"

/* The sanitizers make a journey slower, and hand every allocation to the client. */
#ifdef SANITIZED
enum { repetitions = 20, defaultStep = 251 };
#else
enum { repetitions = 1000, defaultStep = 1 };
#endif

/* ---- An allocator that counts, and fails when told to ---- */

static atomic_long calls, blocks, bytes;
static long firstFailure = -1, lastFailure = -1;

static void* allocate(void* unused, size_t size) {
  (void)unused;
  const long call = calls++;
  void* block = call >= firstFailure && call <= lastFailure ? NULL : malloc(size);
  blocks += block != NULL;
  bytes += (long)malloc_usable_size(block);
  return block;
}

static void release(void* unused, void* block) {
  (void)unused;
  --blocks;
  bytes -= (long)malloc_usable_size(block);
  free(block);
}

static BXErrorCode start(void) {
  static const BXMemProcs memory = {.allocate = allocate, .free = release};
  TOVKInitRec record = {.size = sizeof record, .memory = &memory};
  return TOVKInit(&record);
}

static BXErrorCode withLibrary(BXErrorCode (*work)(const char* prefix), const char* prefix) {
  BXErrorCode error = start();
  if (error) return error;
  error = work(prefix);
  TOVKTerm();
  return error;
}

static void expectSuccess(BXErrorCode error) {
  if (error) fprintf(stderr, "error 0x%x\n", error);
  CHECK(!error);
}

/* ---- The ways ---- */

static void* journeyOnThread(void* prefix) {
  for (int round = 0; round < 3; ++round) expectSuccess(withLibrary(makeJourney, prefix));
  return NULL;
}

static void onEightThreads(const char* prefix) {
  pthread_t threads[8];
  char prefixes[8][1024];
  for (int n = 0; n < 8; ++n) {
    snprintf(prefixes[n], sizeof prefixes[n], "%s-%d", prefix, n);
    CHECK(pthread_create(&threads[n], NULL, journeyOnThread, prefixes[n]) == 0);
  }
  for (int n = 0; n < 8; ++n) pthread_join(threads[n], NULL);
}

/* Of the whole process where malloc tells, so that the layers with an allocator of their own count too. */
static long bytesInUse(void) {
#ifdef SANITIZED
  return bytes;
#else
  const struct mallinfo2 info = mallinfo2();
  return (long)(info.uordblks + info.hblkhd);
#endif
}

/* Caches fill during the first half. The second may add what one page of the heap holds. */
static BXErrorCode repeatWithoutGrowing(const char* prefix) {
  long halfway = 0;
  for (int round = 0; round < repetitions; ++round) {
    if (round == repetitions / 2) halfway = bytesInUse();
    expectSuccess(makeJourney(prefix));
  }
  printf("%ld bytes after %d journeys, %ld after %d\n", halfway, repetitions / 2, bytesInUse(), repetitions);
  CHECK(bytesInUse() - halfway < 65536);
  return 0;
}

/* The file of an earlier journey is there, so a save that fails has something to damage. */
static void withFailures(const char* prefix, bool forGood, long first, long step) {
  expectSuccess(withLibrary(makeJourney, prefix));
  const long total = calls;
  long failed = 0;
  for (firstFailure = first; firstFailure < total; firstFailure += step) {
    fprintf(stderr, "call %ld of %ld\r", firstFailure, total);
    calls = 0;
    lastFailure = forGood ? INT32_MAX : firstFailure;
    const BXErrorCode error = withLibrary(makeJourney, prefix);
    if (error != kBXErrOutOfMemory) expectSuccess(error);
    failed += error != 0;
    CHECK(blocks == 0);
    lastFailure = -1;
    expectSuccess(withLibrary(checkSavedFile, prefix));
  }
  printf("\n%ld journeys ran out of memory\n", failed);
  CHECK(failed > 0 || step != defaultStep);
}

int main(int count, char** arguments) {
  CHECK(count >= 3);
  const char *way = arguments[1], *prefix = arguments[2];
  const long first = count > 3 ? atol(arguments[3]) : 0, step = count > 4 ? atol(arguments[4]) : defaultStep;
  if (!strcmp(way, "once")) {
    expectSuccess(withLibrary(makeJourney, prefix));
  } else if (!strcmp(way, "threads")) {
    onEightThreads(prefix);
  } else if (!strcmp(way, "repeated")) {
    expectSuccess(withLibrary(repeatWithoutGrowing, prefix));
  } else {
    withFailures(prefix, !strcmp(way, "failing-for-good"), first, step);
  }
  CHECK(blocks == 0);
  return 0;
}
