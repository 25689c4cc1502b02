/* Warnings report events that are not errors, such as the repair of a damaged file. Clients register
 * handlers for the types that they want. To avoid building a warning that nobody wants, senders ask first:
 *
 *     if (BXWarningHandlerWants(kBXWarningFont)) BXWarningDispatch(kBXWarningFont, ...);
 */
#pragma once

#include "tovk/bx.h"

namespace tovk {

bool BXWarningHandlersPresent();
bool BXWarningHandlerWants(uint32_t type);

/* Calls the handlers that want `type`. The meaning of `first` to `fourth` and of `information` depends on
 * the warning. */
void BXWarningDispatch(uint32_t type, uintptr_t first, uintptr_t second, uintptr_t third, uintptr_t fourth,
                       const void* information);

void warningHandlersInit();
void warningHandlersTerm();

}  // namespace tovk
