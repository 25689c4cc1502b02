/*
 * Checks in what order notification procedures are called and what they may do while a broadcast
 * is running. Each listener is passed as client data to one shared procedure, which appends the
 * listener's letter to a string and then runs its optional action. A test registers listeners,
 * broadcasts and compares the letters.
 */
#include "support/notifications.h"

#include <string>

#include "raises.h"

using namespace tovk;

namespace {

constexpr int32_t event = kBXNotifyDocDidSave;
// An invented handle that serves only as an owner to compare; it points to no extension.
const BXExtension plugIn = reinterpret_cast<BXExtension>(8);

struct Listener {
  char name;
  std::string* calls;
  void (*action)(Listener&) = nullptr;
  Listener* other = nullptr;
};

// The letter is logged before the action runs, so a listener that raises or unregisters itself
// still shows up.
void hear(PDDoc, BXErrorCode, void* clientData) {
  auto& listener = *static_cast<Listener*>(clientData);
  *listener.calls += listener.name;
  if (listener.action) listener.action(listener);
}

void add(Listener& listener, int32_t priority = 0, BXExtension owner = nullptr) {
  BXNotificationRegister(event, owner, reinterpret_cast<BXProcedure>(hear), &listener, priority);
}

void remove(Listener& listener, BXExtension owner = nullptr) {
  BWExtensionMgrUnregisterNotification(event, owner, reinterpret_cast<BXProcedure>(hear), &listener);
}

struct Notifications : testing::Test {
  std::string told() {
    calls.clear();
    BXNotifyDocDidSave(nullptr, 0u);
    return calls;
  }
  // Registrations point into this fixture and would outlive it. Three attempts per listener and
  // owner cover double registrations, and surplus ones find nothing to remove.
  ~Notifications() override {
    for (Listener* listener : {&a, &b, &c})
      for (BXExtension owner : {BXExtension{}, plugIn})
        for (int i = 0; i < 3; ++i) remove(*listener, owner);
  }
  std::string calls;
  Listener a{'a', &calls}, b{'b', &calls}, c{'c', &calls};
};

// Lower numbers go first, so -3 precedes 5; of the two at 5, 'c' was added later and comes before
// 'a'.
TEST_F(Notifications, GoByPriorityAndThenNewestFirst) {
  add(a, 5);
  add(b, -3);
  add(c, 5);
  EXPECT_EQ(told(), "bca");
  remove(c, plugIn); /* another owner's: stays */
  remove(a);
  EXPECT_EQ(told(), "bc");
}

TEST_F(Notifications, ArgumentsArriveInOrder) {
  // Static, because a lambda must capture nothing to convert to a plain procedure pointer.
  static PDDoc doc = reinterpret_cast<PDDoc>(16);
  static int called;
  called = 0;
  BXNotifyDocDidInsertPagesProc procedure = [](PDDoc target, int32_t after, PDDoc source, int32_t first,
                                               int32_t last, BXErrorCode error, void* clientData) {
    EXPECT_TRUE(target == doc && after == 1 && !source && first == 2 && last == 3 && error == 4 &&
                clientData == &doc);
    ++called;
  };
  BWExtensionMgrRegisterNotification(16, nullptr, reinterpret_cast<BXProcedure>(procedure), &doc);
  BXNotifyDocDidInsertPages(doc, 1, nullptr, 2, 3, 4u);
  BWExtensionMgrUnregisterNotification(16, nullptr, reinterpret_cast<BXProcedure>(procedure), &doc);
  BXNotifyDocDidInsertPages(doc, 1, nullptr, 2, 3, 4u);
  EXPECT_EQ(called, 1);
}

// 'a' is newer and so is called first; its error must not keep 'b' from being called.
TEST_F(Notifications, AProcedureMayRaise) {
  a.action = [](Listener&) { BXRaise(err::internal); };
  add(b);
  add(a);
  EXPECT_EQ(told(), "ab");
}

TEST_F(Notifications, AProcedureMayUnregisterItselfAndOthers) {
  b.other = &c;
  b.action = [](Listener& self) {
    remove(self);
    remove(*self.other);
  };
  add(a);
  add(c);
  add(b);
  add(b); /* two registrations are two calls: the second is still there after the first removed itself */
  // The order is b, b, c, a. The first 'b' removes one registration of its own and 'c', so the
  // other 'b' and then 'a' follow.
  EXPECT_EQ(told(), "bba");
  EXPECT_EQ(told(), "a");
}

TEST_F(Notifications, AProcedureMayRegisterOthersAndBroadcast) {
  a.other = &b;
  a.action = [](Listener& self) {
    // Cleared first, or the broadcast below would call this action again without end.
    self.action = nullptr;
    add(*self.other, 1);
    BXNotifyDocDidSave(nullptr, 0u);
    remove(self);
  };
  add(a);
  // The outer broadcast logs 'a', the inner one "ab", and the outer then still reaches the newly
  // added 'b', which makes "aabb".
  EXPECT_EQ(told(), "aabb");
  EXPECT_EQ(told(), "b");
}

TEST_F(Notifications, AnExtensionThatGoesTakesItsOwnAlong) {
  a.action = [](Listener&) { BXNotificationExtensionUnload(plugIn); }; /* while it is being called */
  add(b, 1, plugIn);
  add(c, 1);
  add(a, 0, plugIn);
  // Unloading drops 'a' and 'b', which belong to the extension. Without it 'b' would have followed
  // 'c'.
  EXPECT_EQ(told(), "ac");
  EXPECT_EQ(told(), "c");
}

TEST_F(Notifications, UnknownEventsAreRefused) {
  for (int32_t selector : {-1, 128}) {
    EXPECT_RAISE(err::badParameter, BXNotificationRegister(selector, nullptr, nullptr, nullptr, 0));
    EXPECT_RAISE(err::badParameter,
                 BWExtensionMgrUnregisterNotification(selector, nullptr, nullptr, nullptr));
  }
}

}  // namespace
