/* Calls to a client's progress monitor, which may be null or lack some callbacks. */
#pragma once

#include "support/checked.h"
#include "support/errors.h"

namespace tovk {

void PDProgressMonitorBegin(const BXProgressMonitorProcs* monitor, void* clientData);
void PDProgressMonitorEnd(const BXProgressMonitorProcs* monitor, void* clientData);
void PDProgressMonitorSetDuration(const BXProgressMonitorProcs* monitor, int32_t value, void* clientData);
void PDProgressMonitorSetCurrValue(const BXProgressMonitorProcs* monitor, int32_t value, void* clientData);
void PDProgressMonitorSetText(const BXProgressMonitorProcs* monitor, const char* message, void* clientData);
void PDProgressMonitorSetErrorText(const BXProgressMonitorProcs* monitor, BXErrorCode code, void* clientData);

/* Reports the begin and end of an operation of known duration to a progress monitor. */
class ProgressScope : NotCopied {
 public:
  ProgressScope(const BXProgressMonitorProcs* monitor, void* clientData, int32_t duration)
      : monitor_(monitor), clientData_(clientData) {
    PDProgressMonitorBegin(monitor, clientData);
    PDProgressMonitorSetDuration(monitor, duration, clientData);
  }
  ~ProgressScope() {
    ignoreErrors([&] { PDProgressMonitorEnd(monitor_, clientData_); });
  }

  void text(const char* message) { PDProgressMonitorSetText(monitor_, message, clientData_); }
  void step(int32_t value) { PDProgressMonitorSetCurrValue(monitor_, value, clientData_); }

 private:
  const BXProgressMonitorProcs* monitor_;
  void* clientData_;
};

}  // namespace tovk
