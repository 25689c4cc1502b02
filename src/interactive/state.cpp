#include "interactive/state.h"

#include "interactive/actions/action_data.h"
#include "interactive/annotations/built_in_handlers.h"
#include "interactive/replies/page_info_cache.h"
#include "support/extension_unload.h"

namespace tovk {
namespace {

void forgetHandlersOf(BXExtension plugIn) {
  if (!block().interactive) return;
  interactiveState().annotHandlers.forgetThoseOf(plugIn);
  interactiveState().actionHandlers.forgetThoseOf(plugIn);
}

}  // namespace

void interactiveStart() {
  block().interactive = new InteractiveState;
  BXRegisterExtensionUnloadProc(forgetHandlersOf);
  PDPageAnnotInfoCacheInit();
  PDActionHandlerListCreate();
  PDLinkAnnotHandlerRegister();
  PDWatermarkAnnotHandlerRegister();
}

void destroyInteractiveHandlers() {
  interactiveState().actionHandlers.destroyAll();
  interactiveState().annotHandlers.destroyAll();
}

void interactiveStop() {
  if (!block().interactive) return;
  destroyInteractiveHandlers();
  PDPageAnnotInfoCacheTerm();
  delete std::exchange(block().interactive, nullptr);
}

}  // namespace tovk
