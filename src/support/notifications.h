/* Notifications: procedures that want to hear when something happens, and the one way of telling them.
 *
 * Every event has a number and an exact procedure type, listed once in tovk/notifications.def. The layer that
 * makes it happen calls the event by name:
 *
 *     BXNotifyDocDidOpen(doc);
 *
 * Procedures are called on the same thread, lowest priority first; among equals the one registered last. What
 * a procedure raises is dropped, so a broadcast never fails. A procedure may register, unregister and
 * broadcast while it is being called. */
#pragma once

#include <functional>

#include "support/errors.h"
#include "tovk/notifications.h"

namespace tovk {

/* Drops every registration of an extension that goes away. */
void BXNotificationExtensionUnload(BXExtension extension);

void BXNotificationTablesInit();
void BXNotificationTablesTerm();

struct BXNotificationNode {
  BXProcedure procedure;
  BXExtension owner;
  void* clientData;
  int32_t priority;
  uint32_t running;    /* broadcasts that are calling it at this moment */
  bool removalPending; /* unregistered meanwhile: goes when the last of them returns */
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
