#include "graphics/state.h"

#include "interactive/state.h"

namespace tovk {
namespace {

constexpr int32_t purgePriority = 110;

BXBool purgeResources(size_t, void*) { return ResCachePurgeAll(); }

}  // namespace

void IPThreadInit() {
  block().graphics = new GraphicsState;
  BXMemoryPurgeProcAdd(purgeResources, nullptr, purgePriority);
  interactiveState().appearanceChanged = ResCachePurgeDoc;
}

void IPThreadTerm() {
  if (!block().graphics) return;
  BXMemoryPurgeProcRemove(purgeResources, nullptr);
  interactiveState().appearanceChanged = nullptr;
  ResCachePurgeAll();
  delete std::exchange(block().graphics, nullptr);
}

}  // namespace tovk
