/* What the content interpreter keeps for a thread. */
#pragma once

#include <array>

#include "graphics/resources/cache.h"
#include "support/thread_block.h"

namespace tovk {

class IPMachine;

struct GraphicsState : BXAlloc {
  ResourceCache cache;
  const RecursionGuard* innermostGuard = nullptr;
  IPMachine* runningMachine = nullptr; /* the innermost machine that is running; null for none */
  int clientCallbacks = 0;             /* cancel callbacks that are running, inside each other */
  int clientRuns = 0;                  /* runs that clients have started, inside each other */
  int64_t lastPatternSerial = 0;
  std::array<CacheKey, 4> recentPages; /* keys of the pages whose compiled content is cached, oldest first */
  bool printing = false;               /* true while the running machine is printing */
};

inline GraphicsState& graphicsState() { return *block().graphics; }

void IPThreadInit();
void IPThreadTerm();

}  // namespace tovk
