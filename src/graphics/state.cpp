#include "graphics/state.h"

#include "document/globals.h"

namespace tovk {
namespace {

constexpr int32_t purgePriority = 110;

BXBool purgeResources(size_t, void*) { return ResCachePurgeAll(); }

}  // namespace

void IPThreadInit() {
  block().graphics = new GraphicsState;
  BXMemoryPurgeProcAdd(purgeResources, nullptr, purgePriority);
  globals().purgeResources = ResCachePurgeDoc;
}

void IPThreadTerm() {
  if (!block().graphics) return;
  BXMemoryPurgeProcRemove(purgeResources, nullptr);
  globals().purgeResources = nullptr;
  ResCachePurgeAll();
  delete std::exchange(block().graphics, nullptr);
}

}  // namespace tovk
