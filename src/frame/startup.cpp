/* Start and stop of the library, and the one list of every subsystem's start and stop.
 *
 * Whoever lands a subsystem adds its line to `steps`. A step that raises is undone with all before it, in
 * reverse order; its own stop runs too, so a stop copes with a half-made state. */
#include <mutex>

#include "objects/document.h"
#include "platform/tav/error.h"
#include "support/atoms.h"
#include "support/errors.h"
#include "support/extension_unload.h"
#include "support/files/file_system.h"
#include "support/memory.h"
#include "support/notifications.h"
#include "support/thread_block.h"
#include "tovk/tovk.h"

namespace tovk {
namespace {

struct Step {
  const char* name;
  void (*start)();
  void (*stop)();
};

constexpr Step steps[] = {
    {"memory", BXHeapCreate, BXHeapDestroy},
    {"atoms", BXAtomTableInit, BXAtomTableTerm},
    {"objects", KelInit, KelTerm},
    {"sibling errors", TAVThreadInit, TAVThreadTerm},
    {"extension unloading", extensionUnloadInit, extensionUnloadTerm},
    {"files", BXFileStart, BXFileStop},
    {"notifications", BXNotificationTablesInit, BXNotificationTablesTerm},
};
constexpr int stepCount = sizeof steps / sizeof *steps;

std::recursive_mutex startLock;

void stopSteps(int count) {
  while (count > 0) attempt(steps[--count].stop);
}

BXErrorCode startThread() {
  int done = 0;
  BXErrorCode code = attempt([&] {
    while (done < stepCount) steps[done++].start();
  });
  if (code) stopSteps(done);
  return code;
}

}  // namespace
}  // namespace tovk

using namespace tovk;

BXErrorCode TOVKInit(TOVKInitRec* record) {
  if (!record || record->size < sizeof(TOVKInitRec) || record->size > 0x40000) return err::badParameter;
  std::lock_guard hold(startLock);
  if (BXErrorCode code = BXThreadBlockCreate()) return code;
  if (block().startCount == 0) {
    if (BXErrorCode code = startThread()) {
      BXThreadBlockDestroy();
      return code;
    }
  }
  ++block().startCount;
  return 0;
}

void TOVKTerm() {
  if (!threadBlock) return;
  std::lock_guard hold(startLock);
  if (--block().startCount > 0) return;
  stopSteps(stepCount);
  BXThreadBlockDestroy();
}

uint32_t TOVKGetVersion() { return 0x70000; }
int32_t TOVKGetInitCount() { return threadBlock ? threadBlock->startCount : 0; }
uint32_t TOVKGetFlags() { return 0; }
