/* Reports the progress of a long operation to a client, and raises when the client cancels.
 *
 * Values and texts are reported only if the client supplies all the procedures for them, and values only
 * when they have moved by at least 1/200 of the whole. The cancel procedure is called at every step. */
#pragma once

#include "support/errors.h"
#include "tovk/bx.h"

namespace tovk {

class BXProgressMonitorC : NotCopied {
 public:
  BXProgressMonitorC(const BXProgressMonitorProcs* procedures, void* clientData, BXCancelProc cancel,
                     void* cancelData, BXErrorCode cancelCode);
  virtual ~BXProgressMonitorC();

  void BeginOperation();
  void EndOperation();
  void SetDuration(int32_t duration);
  int32_t GetDuration() const { return duration_; }
  void SetCurrValue(int32_t value);
  int32_t GetCurrValue() const { return value_; }
  void IncrementValue() { SetCurrValue(++steps_); }
  bool IsCancelled() const;
  /* Shows the message of an error code as the progress text. */
  void ReportError(BXErrorCode code);

 private:
  const BXProgressMonitorProcs* procedures_;
  void* clientData_;
  BXCancelProc cancel_;
  void* cancelData_;
  BXErrorCode cancelCode_;
  bool reports_;
  bool running_ = false;
  int32_t duration_ = 0;
  int32_t value_ = 0;
  int32_t reported_ = 0;
  int32_t steps_ = 0;
};

/* Begins an operation of the monitor, and ends it with the scope. */
class ProgressMonitorScope : NotCopied {
 public:
  explicit ProgressMonitorScope(BXProgressMonitorC& monitor) : monitor_(monitor) { monitor.BeginOperation(); }
  ~ProgressMonitorScope() {
    ignoreErrors([&] { monitor_.EndOperation(); });
  }

 private:
  BXProgressMonitorC& monitor_;
};

}  // namespace tovk
