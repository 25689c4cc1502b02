#include "interactive/state.h"

#include "interactive/replies/page_info_cache.h"
#include "support/extensions/extension_unload.h"

namespace tovk {
namespace {

void removeHandlersOf(BXExtension plugIn) {
  if (!block().interactive) return;
  interactiveState().annotHandlers.removeOwnedBy(plugIn);
  interactiveState().actionHandlers.removeOwnedBy(plugIn);
}

}  // namespace

void PDAnnotHandlersInit() {
  block().interactive = new InteractiveState;
  BXRegisterExtensionUnloadProc(removeHandlersOf);
  PDPageAnnotInfoCacheInit();
}

void PDAnnotHandlersTerm() {
  if (!block().interactive) return;
  PDAnnotHandlersDestroyAll();
  PDPageAnnotInfoCacheTerm();
  delete std::exchange(block().interactive, nullptr);
}

void PDAnnotHandlersDestroyAll() { interactiveState().annotHandlers.destroyAll(); }

void PDActionHandlersDestroyAll() { interactiveState().actionHandlers.destroyAll(); }

}  // namespace tovk
