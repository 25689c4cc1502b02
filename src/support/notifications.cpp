/*
 * Keeps, for each thread, one list of callbacks per event, sorted by priority, and calls them when
 * the event is broadcast. Callbacks may change the list that is being walked, so a running
 * registration is only marked and the broadcast erases it later. The tables live on the thread's
 * heap, which must exist before them and outlast them.
 */
#include "support/notifications.h"

#include <array>
#include <list>

#include "support/extensions/extension_unload.h"
#include "support/memory.h"
#include "support/thread_block.h"

namespace tovk {

constexpr int32_t selectorCount = 128;

using NotificationList = std::list<BXNotificationNode, Allocator<BXNotificationNode>>;

// Lists, because inserting or erasing one node leaves iterators to the others valid, which
// `broadcast` relies on.
struct NotificationState : BXAlloc {
  std::array<NotificationList, selectorCount> lists;
};

namespace {

NotificationList& listOf(int32_t selector) {
  require(selector >= 0 && selector < selectorCount);
  return block().notifications->lists[static_cast<size_t>(selector)];
}

}  // namespace

void BXNotificationTablesInit() {
  block().notifications = new NotificationState;
  BXRegisterExtensionUnloadProc(BXNotificationExtensionUnload);
}

void BXNotificationTablesTerm() {
  delete block().notifications;
  block().notifications = nullptr;
}

/* A registration whose callback is running is only marked here; `broadcast` removes it after the call. */
void BXNotificationExtensionUnload(BXExtension extension) {
  for (auto& list : block().notifications->lists) {
    for (auto node = list.begin(); node != list.end();) {
      if (node->owner == extension && node->running) node->removalPending = true;
      // The successor is taken before the node can go: `erase` returns it.
      node = node->owner == extension && !node->running ? list.erase(node) : std::next(node);
    }
  }
}

void broadcast(int32_t selector, const std::function<void(const BXNotificationNode&)>& call) {
  if (!threadBlock || !threadBlock->notifications) return;
  auto& list = listOf(selector);
  for (auto node = list.begin(); node != list.end();) {
    if (!node->removalPending) {
      // A count, not a flag, since a callback may broadcast its own event. If the inner of two
      // calls unregisters it, the count falls from 2 to 1 and the node stays; the outer return
      // makes it 0 and erases it.
      ++node->running;
      ignoreErrors([&] { call(*node); });
      --node->running;
    }
    const bool gone = node->removalPending && !node->running;
    node = gone ? list.erase(node) : std::next(node);
  }
}

}  // namespace tovk

using namespace tovk;

void BXNotificationRegister(int32_t selector, BXExtension owner, BXProcedure procedure, void* clientData,
                            int32_t priority) {
  edge([&] {
    require(procedure);
    auto& list = listOf(selector);
    auto place = list.begin();
    while (place != list.end() && place->priority < priority) ++place;
    // Goes before its equals: adding 5 to 1, 5, 8 puts it right after the 1.
    list.insert(place, {procedure, owner, clientData, priority, 0, false});
  });
}

void BWExtensionMgrRegisterNotification(int32_t selector, BXExtension owner, BXProcedure procedure,
                                        void* clientData) {
  BXNotificationRegister(selector, owner, procedure, clientData, 0);
}

void BWExtensionMgrUnregisterNotification(int32_t selector, BXExtension owner, BXProcedure procedure,
                                          void* clientData) {
  if (!threadBlock || !threadBlock->notifications) return;
  edge([&] {
    auto& list = listOf(selector);
    for (auto node = list.begin(); node != list.end(); ++node) {
      // A registration already marked counts as gone, so an identical one made since can be found.
      if (node->removalPending || node->owner != owner || node->procedure != procedure ||
          node->clientData != clientData)
        continue;
      if (node->running) {
        node->removalPending = true;
      } else {
        list.erase(node);
      }
      return;
    }
  });
}
