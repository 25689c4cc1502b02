/* The progress monitor and cancel callback that a client passes to a long operation. */
#pragma once

#include "document/progress.h"

namespace tovk {

/* Each pointer may be null. */
struct ProgressProcs {
  const BXProgressMonitorProcs* monitor = nullptr;
  void* monitorData = nullptr;
  BXCancelProc cancel = nullptr;
  void* cancelData = nullptr;

  void step(int32_t value) const { PDProgressMonitorSetCurrValue(monitor, value, monitorData); }
  bool cancelled() const { return cancel && cancel(cancelData); }
};

}  // namespace tovk
