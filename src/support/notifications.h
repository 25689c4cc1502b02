/* Notifications: callbacks for events of the library.
 *
 * Every event has a number and an exact procedure type, listed once in tovk/notifications.def. The layer
 * where it happens broadcasts it by name, as in `BXNotifyDocDidOpen(doc)`.
 *
 * Callbacks run on the same thread, lowest priority first; among equals, the one registered last. What a
 * callback raises is dropped, so a broadcast never fails. A callback may register, unregister and
 * broadcast. */
#pragma once

#include <functional>

#include "support/errors.h"
#include "tovk/notifications.h"

namespace tovk {

/* Removes all callbacks that a plug-in registered; called when the plug-in is unloaded. */
void BXNotificationExtensionUnload(BXExtension extension);

void BXNotificationTablesInit();
void BXNotificationTablesTerm();

struct BXNotificationNode {
  BXProcedure procedure;
  BXExtension owner;
  void* clientData;
  int32_t priority;
  uint32_t running;    /* the number of calls of `procedure` in progress */
  bool removalPending; /* unregistered while running: removed when the last call returns */
};

/* Calls `call` with each registration for the event. */
void broadcast(int32_t selector, const std::function<void(const BXNotificationNode&)>& call);

template <int32_t selector, class Procedure>
struct Notification {
  template <class... Arguments>
  void operator()(Arguments... arguments) const {
    auto call = [&](const BXNotificationNode& node) {
      reinterpret_cast<Procedure*>(node.procedure)(arguments..., node.clientData);
    };
    broadcast(selector, std::ref(call));
  }
};

#define TOVK_NOTIFICATION(selector, name, ...) \
  inline constexpr Notification<selector, void(__VA_ARGS__ void*)> BXNotify##name{};
#include "tovk/notifications.def"
#undef TOVK_NOTIFICATION

}  // namespace tovk
