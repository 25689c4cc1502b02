/* Warnings: what is no error but worth telling, such as a damaged file that was repaired. Clients register
 * handlers for the kinds that they want to hear of. Building a warning may cost something, so senders ask
 * first:
 *
 *     if (BXWarningHandlerWants(kBXWarningFont)) BXWarningDispatch(kBXWarningFont, ...);
 */
#pragma once

#include "tovk/bx.h"

namespace tovk {

bool BXWarningHandlersPresent();
bool BXWarningHandlerWants(uint32_t type);

/* Calls the handlers that want this type. The meaning of the four words and the record depends on the
 * warning. */
void BXWarningDispatch(uint32_t type, uintptr_t first, uintptr_t second, uintptr_t third, uintptr_t fourth,
                       const void* information);

void warningHandlersInit();
void warningHandlersTerm();

}  // namespace tovk
