/* Reports the progress of a linearization, whose phases consist of steps of different weights. Raises when
 * the client's procedures change the document, which would no longer fit the layout. */
#pragma once

#include "save/change_watch.h"
#include "save/progress_monitor.h"
#include "support/memory.h"

namespace tovk {

class PDLinMonitor {
 public:
  PDLinMonitor(KelDoc doc, BXProgressMonitorC& monitor) : doc_(doc), monitor_(monitor) {}

  /* Appends a phase of `count` steps. Each step advances the progress value by `weight`. */
  void AddPhase(int32_t count, int32_t weight) {
    const int32_t start = phases_.empty() ? 0 : phases_.back().end;
    phases_.push_back({weight, start + count * weight});
    monitor_.SetDuration(phases_.back().end);
  }
  /* Ends the current phase, even if some of its steps were not taken. */
  void NextPhase() { report(phases_[current_++].end); }
  /* Advances by one step, but not beyond the end of the current phase. Raises if the client cancels. */
  void Step() {
    const Phase& phase = phases_[current_];
    report(std::min(monitor_.GetCurrValue() + phase.weight, phase.end));
  }

 private:
  struct Phase {
    int32_t weight;
    int32_t end; /* the progress value at the end of the phase */
  };

  void report(int32_t value) {
    const ChangeWatch watch(doc_);
    monitor_.SetCurrValue(value);
    watch.check();
  }

  KelDoc doc_;
  BXProgressMonitorC& monitor_;
  Vector<Phase> phases_;
  size_t current_ = 0;
};

}  // namespace tovk
