/*
 * Checks how warnings reach the handlers that are registered for them. A handler is known by its
 * function together with its client data, so one function can be registered under several names.
 * The handlers write into heard, which a test must clear before it counts on what is there.
 */
#include "support/warnings.h"

#include <string>

#include "raises.h"

using namespace tovk;

namespace {

std::string heard;

// Writes down its name and the first value, so that heard shows who was called, for which warning
// and in which order.
void hear(uint32_t, uintptr_t first, uintptr_t, uintptr_t, uintptr_t, const void*, void* clientData) {
  heard += *static_cast<char*>(clientData);
  heard += std::to_string(first);
}

/* Unregisters everybody while the warning is on its way. */
void leave(uint32_t, uintptr_t, uintptr_t, uintptr_t, uintptr_t, const void*, void* names) {
  // The address of each letter is its client data. The c among them is not registered, which must
  // do no harm.
  for (char* name = static_cast<char*>(names); *name; ++name) BXUnregisterWarningHandler(hear, name);
  BXUnregisterWarningHandler(leave, names);
}

TEST(Warnings, GoToThoseWhoWantThem) {
  char names[] = "abc";
  heard.clear();
  EXPECT_FALSE(BXWarningHandlersPresent());
  BXRegisterWarningHandler(hear, kBXWarningFont, &names[1]);
  BXRegisterWarningHandler(hear, kBXWarningFile, &names[1]); /* keeps the first mask */
  BXRegisterWarningHandler(hear, 0xFFFFFFFF, &names[0]);
  EXPECT_TRUE(BXWarningHandlerWants(kBXWarningFile));
  BXWarningDispatch(kBXWarningFile, 1, 0, 0, 0, nullptr);
  BXWarningDispatch(kBXWarningFont, 2, 0, 0, 0, nullptr);
  // b asked for fonts first and keeps that mask, so it misses warning 1. For warning 2 the handler
  // registered last comes first.
  EXPECT_EQ(heard, "a1a2b2");

  BXSetWarningHandlerMask(hear, kBXWarningFont, &names[0]);
  BXSetWarningHandlerMask(hear, kBXWarningFont, &names[2]); /* not registered */
  EXPECT_FALSE(BXWarningHandlerWants(kBXWarningFile));
  EXPECT_EQ(BXGetWarningHandlerMask(hear, &names[0]), uint32_t{kBXWarningFont});
  EXPECT_EQ(BXGetWarningHandlerMask(hear, &names[2]), 0u);

  BXRegisterWarningHandler(leave, kBXWarningFont, names);
  BXWarningDispatch(kBXWarningFont, 3, 0, 0, 0, nullptr);
  // Who still heard warning 3 is left open; what counts is that nobody hears the next.
  heard.clear();
  BXWarningDispatch(kBXWarningFont, 4, 0, 0, 0, nullptr);
  EXPECT_EQ(heard, "");
  EXPECT_FALSE(BXWarningHandlersPresent());
}

}  // namespace
