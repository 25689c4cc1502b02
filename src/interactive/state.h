/* What annotations and actions keep for a thread, with their start and stop. */
#pragma once

#include "interactive/handler_list.h"
#include "support/thread_block.h"
#include "tovk/pd/actions.h"
#include "tovk/pd/annotation_handlers.h"

namespace tovk {

struct InteractiveState : BXAlloc {
  HandlerList<PDAnnotHandler> annotHandlers;
  HandlerList<PDActionHandler> actionHandlers;
};

inline InteractiveState& interactiveState() { return *block().interactive; }

void interactiveStart();
/* Calls Destroy of every handler. Runs while the plug-ins that own some are still loaded. */
void destroyInteractiveHandlers();
void interactiveStop();

}  // namespace tovk
