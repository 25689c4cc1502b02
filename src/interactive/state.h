/* The per-thread state of annotations and actions, and its start and stop. */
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

/* These make and free the state, with both handler lists, and the listeners of replies and article threads.
 */
void PDAnnotHandlersInit();
void PDAnnotHandlersTerm();

/* Register the built-in handlers on this thread. */
void PDActionHandlerListCreate();       /* for nine action subtypes */
void PDLinkAnnotHandlerRegister();      /* the handler that copies and pastes links */
void PDWatermarkAnnotHandlerRegister(); /* the handler that puts watermarks below other annotations */

/* Call Destroy of every handler, and leave only the built-in ones. They must run while plug-ins are still
 * loaded. */
void PDAnnotHandlersDestroyAll();
void PDActionHandlersDestroyAll();

}  // namespace tovk
