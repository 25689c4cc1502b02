/* Runs a test program inside a started library, with errors arriving as exceptions. */
#include <gtest/gtest.h>

#include "support/errors.h"
#include "tovk/tovk.h"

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
