/*
 * Passes the progress of an operation on to a client's procedures and polls its cancel procedure.
 * BeginOperation resets the step count, SetDuration gives the scale, and SetCurrValue, which
 * IncrementValue also goes through, decides whether a value is worth a call. EndOperation closes
 * the operation, and the destructor does so if it is still running.
 */
#include "save/progress_monitor.h"

#include <cstdlib>

#include "support/checked.h"
#include "support/text/text.h"
#include "tovk/pd/preferences.h"

namespace tovk {
namespace {

bool reportsValues(const BXProgressMonitorProcs* procedures) {
  return procedures && TOVK_HAS_FIELD(procedures, setText) && procedures->setDuration &&
         procedures->setCurrValue && procedures->getDuration && procedures->getCurrValue &&
         procedures->setText;
}

}  // namespace

BXProgressMonitorC::BXProgressMonitorC(const BXProgressMonitorProcs* procedures, void* clientData,
                                       BXCancelProc cancel, void* cancelData, BXErrorCode cancelCode)
    : procedures_(procedures),
      clientData_(clientData),
      cancel_(cancel),
      cancelData_(cancelData),
      cancelCode_(cancelCode),
      reports_(reportsValues(procedures)) {}

BXProgressMonitorC::~BXProgressMonitorC() {
  if (running_) ignoreErrors([&] { EndOperation(); });
}

void BXProgressMonitorC::BeginOperation() {
  reported_ = steps_ = 0;
  running_ = true;
  if (procedures_ && TOVK_HAS_FIELD(procedures_, beginOperation) && procedures_->beginOperation)
    procedures_->beginOperation(clientData_);
}

void BXProgressMonitorC::EndOperation() {
  // Cleared before the client is called, so that the destructor does not end the operation again
  // if the procedure raises.
  running_ = false;
  if (procedures_ && TOVK_HAS_FIELD(procedures_, endOperation) && procedures_->endOperation)
    procedures_->endOperation(clientData_);
}

void BXProgressMonitorC::SetDuration(int32_t duration) {
  duration_ = duration;
  if (reports_) procedures_->setDuration(duration, clientData_);
}

void BXProgressMonitorC::SetCurrValue(int32_t value) {
  value_ = value;
  // With a duration of 1000, a move by 5 is reported (200 * 5 >= 1000) and one by 4 is not. The
  // product needs 64 bits. A value equal to the duration is not reported.
  if (reports_ && value >= 0 && value < duration_ &&
      200 * std::abs(int64_t{value} - reported_) >= duration_) {
    procedures_->setCurrValue(value, clientData_);
    reported_ = value;
  }
  // Polled even when the value was not reported, so a cancellation does not wait for the next
  // visible step.
  require(!IsCancelled(), cancelCode_);
}

bool BXProgressMonitorC::IsCancelled() const { return cancel_ && cancel_(cancelData_); }

void BXProgressMonitorC::ReportError(BXErrorCode code) {
  /* This code means success, yet has a message, which must not be shown. */
  constexpr BXErrorCode noError = 0x40000000;
  char message[200] = "";
  if (!reports_ || code == noError || !BXGetErrorString(code, message, sizeof message) || !*message) return;
  TextHolder text(BXTextFromEncoded(message, PDGetHostEncoding()));
  procedures_->setText(text.get(), clientData_);
}

}  // namespace tovk
