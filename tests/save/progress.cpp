/*
 * Checks what a progress monitor passes on to its client, and that it raises when the client
 * cancels. run() clears a shared string and drives a monitor through a fixed series of steps,
 * while the callbacks from listening() append a word for each call they get. The test then
 * compares the whole string, so both the order and the omissions count.
 */
#include "save/progress_monitor.h"

#include <gtest/gtest.h>

#include <cstddef>
#include <string>

#include "raises.h"

using namespace tovk;

namespace {

std::string heard;

BXProgressMonitorProcs listening() {
  BXProgressMonitorProcs procedures = {};
  procedures.size = sizeof procedures;
  procedures.beginOperation = [](void*) { heard += "begin "; };
  procedures.endOperation = [](void*) { heard += "end "; };
  procedures.setDuration = [](int32_t value, void*) { heard += "of " + std::to_string(value) + " "; };
  procedures.setCurrValue = [](int32_t value, void*) { heard += std::to_string(value) + " "; };
  procedures.getDuration = procedures.getCurrValue = [](void*) { return 0; };
  procedures.setText = [](BXText text, void*) { heard += BXTextIsEmpty(text) ? "nothing " : "text "; };
  return procedures;
}

void run(const BXProgressMonitorProcs& procedures) {
  heard.clear();
  BXProgressMonitorC monitor(&procedures, nullptr, nullptr, nullptr, 0);
  ProgressMonitorScope scope(monitor);
  monitor.SetDuration(1000);
  for (int32_t value : {0, 3, 5, 8, 10, -1, 1000}) monitor.SetCurrValue(value);
  monitor.ReportError(err::badParameter);
  monitor.ReportError(0x40000000); /* no error */
}

TEST(ProgressMonitor, TellsOfStepsThatShow) {
  BXProgressMonitorProcs procedures = listening();
  run(procedures);
  EXPECT_EQ(heard, "begin of 1000 5 10 text end ");
  // A size that stops before setText describes a shorter record; the duration and the values then
  // go unheard too, not just the text.
  procedures.size = offsetof(BXProgressMonitorProcs, setText);
  run(procedures);
  EXPECT_EQ(heard, "begin end ");
}

TEST(ProgressMonitor, RaisesWhenCancelled) {
  BXProgressMonitorC monitor(nullptr, nullptr, [](void*) -> BXBool { return true; }, nullptr, 77);
  EXPECT_RAISE(77, monitor.IncrementValue());
}

}  // namespace
