/*
 * Carries a failure as a shared, constant record and parks the first one on the thread where it
 * happened. A latched error stays in that thread's TavState until TAVTakePendingError moves it
 * out. TAVThreadInit has to run first: without the state, TAVLatchError drops the error and
 * nothing is ever pending.
 */
#include "platform/tav/error.h"

#include "support/memory.h"
#include "support/thread_block.h"

namespace tovk {

CTAVError::CTAVError(std::string message, std::string component, int32_t id)
    : record_(TAVMake<Record>(std::move(message), std::move(component), id)) {}

CTAVError CTAVError::core(int32_t id) { return CTAVError("The operation failed.", "", id); }

const char* CTAVError::what() const noexcept {
  return record_ ? record_->message.c_str() : "Invalid CTAVError";
}
const char* CTAVError::GetComponent() const { return record_ ? record_->component.c_str() : ""; }
int32_t CTAVError::GetID() const { return record_ ? record_->id : 0; }

struct TavState : BXAlloc {
  CTAVError pending;
};

void TAVThreadInit() { block().tav = new TavState; }

void TAVThreadTerm() {
  delete block().tav;
  // With a null pointer here, a later latch on this thread is dropped instead of reaching freed
  // memory.
  block().tav = nullptr;
}

void TAVLatchError(CTAVError error) {
  TavState* state = threadBlock ? threadBlock->tav : nullptr;
  if (state && error && !state->pending) state->pending = std::move(error);
}

bool TAVErrorIsLatched() { return threadBlock && threadBlock->tav && threadBlock->tav->pending; }

CTAVError TAVTakePendingError() {
  // The exchange leaves an empty error behind, so that the next failure can be latched.
  return TAVErrorIsLatched() ? std::exchange(block().tav->pending, {}) : CTAVError();
}

}  // namespace tovk
