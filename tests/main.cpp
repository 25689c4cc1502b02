/* Runs a test program inside a started library, with errors arriving as exceptions. */
#include <gtest/gtest.h>

#include "support/errors.h"
#include "tovk/tovk.h"

#ifdef TOVK_SANITIZED
/* Tests ask for more memory than there is, and want to be refused as they would be elsewhere. */
extern "C" __attribute__((visibility("default"))) const char* __asan_default_options() {
  return "allocator_may_return_null=1";
}
#endif

int main(int count, char** arguments) {
  testing::InitGoogleTest(&count, arguments);
  TOVKInitRec record = {};
  record.size = sizeof record;
  record.flags = kTOVKInitNoPlugIns;
  if (TOVKInit(&record)) return 2;
  int result;
  {
    tovk::BXExceptionFrameGuard guard;
    result = RUN_ALL_TESTS();
  }
  TOVKTerm();
  return result;
}
