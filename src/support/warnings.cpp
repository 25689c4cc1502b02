/*
 * Keeps each thread's list of warning handlers and passes warnings to those whose mask fits. The
 * list hangs on the thread block, so warningHandlersInit must run before a warning is sent or a
 * handler registered. Registering, unregistering and mask changes all find a handler by its
 * procedure and client data together. Handlers may change the list while a warning is being sent.
 */
#include "support/warnings.h"

#include <algorithm>
#include <tuple>

#include "support/errors.h"
#include "support/extensions/extension_unload.h"
#include "support/memory.h"
#include "support/thread_block.h"

namespace tovk {

struct WarningHandler {
  BXWarningProc procedure;
  void* clientData;
  uint32_t mask;
  BXExtension owner; /* the plug-in that registered it */
  // The pointers are compared as integers, since the language leaves the order of unrelated
  // pointers open.
  auto key() const {
    return std::pair(reinterpret_cast<uintptr_t>(procedure), reinterpret_cast<uintptr_t>(clientData));
  }
};

/* The thread's handlers, sorted by procedure and client data. There is one handler for each such pair. */
struct BXWarningHandlerRegistry : BXAlloc {
  Vector<WarningHandler> handlers;

  // Returns where the pair is, or where it must be inserted to keep the order.
  auto place(BXWarningProc procedure, void* clientData) {
    const auto key = WarningHandler{procedure, clientData, 0, nullptr}.key();
    return std::ranges::lower_bound(handlers, key, {}, &WarningHandler::key);
  }
  // The pointer is good only until the list next changes.
  WarningHandler* find(BXWarningProc procedure, void* clientData) {
    auto found = place(procedure, clientData);
    return found != handlers.end() && found->procedure == procedure && found->clientData == clientData
               ? &*found
               : nullptr;
  }
};

void warningHandlersInit() {
  block().warnings = new BXWarningHandlerRegistry;
  // When a plug-in is unloaded, its handlers must go too, or the next warning would call code that
  // is no longer there.
  BXRegisterExtensionUnloadProc([](BXExtension owner) {
    std::erase_if(block().warnings->handlers,
                  [&](const WarningHandler& handler) { return handler.owner == owner; });
  });
}

void warningHandlersTerm() {
  delete block().warnings;
  block().warnings = nullptr;
}

bool BXWarningHandlersPresent() { return !block().warnings->handlers.empty(); }

// Types are bits, and one shared bit is enough.
bool BXWarningHandlerWants(uint32_t type) {
  return std::ranges::any_of(block().warnings->handlers,
                             [&](const WarningHandler& handler) { return (handler.mask & type) != 0; });
}

void BXWarningDispatch(uint32_t type, uintptr_t first, uintptr_t second, uintptr_t third, uintptr_t fourth,
                       const void* information) {
  /* Walk a copy of the list, since a handler may register or unregister handlers. */
  const auto handlers = block().warnings->handlers;
  // Each handler is looked up again before its call, because an earlier one may have removed it.
  // The mask comes from the copy, so a changed mask or a new handler counts from the next warning.
  for (const auto& [procedure, clientData, mask, owner] : handlers)
    if (mask & type && block().warnings->find(procedure, clientData))
      procedure(type, first, second, third, fourth, information, clientData);
}

}  // namespace tovk

using namespace tovk;

void BXRegisterWarningHandler(BXWarningProc procedure, uint32_t mask, void* clientData) {
  edge([&] {
    require(procedure);
    BXWarningHandlerRegistry& state = *block().warnings;
    // Registering the same pair again changes nothing, not even the mask; BXSetWarningHandlerMask
    // does that.
    if (!state.find(procedure, clientData))
      state.handlers.insert(state.place(procedure, clientData),
                            {procedure, clientData, mask, currentPlugIn()});
  });
}

void BXUnregisterWarningHandler(BXWarningProc procedure, void* clientData) {
  if (!threadBlock) return;
  BXWarningHandlerRegistry& state = *block().warnings;
  if (state.find(procedure, clientData)) state.handlers.erase(state.place(procedure, clientData));
}

void BXSetWarningHandlerMask(BXWarningProc procedure, uint32_t mask, void* clientData) {
  if (!threadBlock) return;
  if (WarningHandler* handler = block().warnings->find(procedure, clientData)) handler->mask = mask;
}

uint32_t BXGetWarningHandlerMask(BXWarningProc procedure, void* clientData) {
  const WarningHandler* handler = threadBlock ? block().warnings->find(procedure, clientData) : nullptr;
  // 0 can mean either that there is no such handler or that its mask is empty.
  return handler ? handler->mask : 0;
}
