/*
 * Creates and frees the thread's annotation and action handler lists, drops a plug-in's handlers
 * when it unloads, and passes page deletions on to the article threads.
 */
#include "interactive/state.h"

#include "interactive/replies/page_info_cache.h"
#include "interactive/threads/beads.h"
#include "support/extensions/extension_unload.h"
#include "support/notifications.h"

namespace tovk {
namespace {

void removeHandlersOf(BXExtension plugIn) {
  // Before the start and after the stop there are no lists to clean.
  if (!block().interactive) return;
  interactiveState().annotHandlers.removeOwnedBy(plugIn);
  interactiveState().actionHandlers.removeOwnedBy(plugIn);
}

void didDeletePages(PDDoc doc, int32_t, int32_t, BXErrorCode, void*) { removeBeadsOfDeletedPages(doc); }

}  // namespace

void PDAnnotHandlersInit() {
  block().interactive = new InteractiveState;
  BXRegisterExtensionUnloadProc(removeHandlersOf);
  PDPageAnnotInfoCacheInit();
  BXNotificationRegister(kBXNotifyDocDidDeletePages, nullptr, BXProcedure(didDeletePages), nullptr, 0);
}

void PDAnnotHandlersTerm() {
  if (!block().interactive) return;
  BWExtensionMgrUnregisterNotification(kBXNotifyDocDidDeletePages, nullptr, BXProcedure(didDeletePages),
                                       nullptr);
  // The handlers are destroyed while the state still exists, since this call reaches their list
  // through it.
  PDAnnotHandlersDestroyAll();
  PDPageAnnotInfoCacheTerm();
  delete std::exchange(block().interactive, nullptr);
}

void PDAnnotHandlersDestroyAll() { interactiveState().annotHandlers.destroyAll(); }

void PDActionHandlersDestroyAll() { interactiveState().actionHandlers.destroyAll(); }

}  // namespace tovk
