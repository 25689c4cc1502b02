#include "support/errors.h"

#include <cstdio>
#include <cstdlib>
#include <stdexcept>

#include "support/error_texts.h"
#include "support/files/error_codes.h"
#include "support/thread_block.h"

namespace tovk {

thread_local constinit BXExceptionFrame* exceptionFrames = nullptr;

uintptr_t BXCxxExceptionFrameHandler(BXExceptionFrame*, BXErrorCode code, uint32_t extra) {
  throw _BXExceptionInfo{code, extra};
}

_BXExceptionInfo currentError() noexcept {
  try {
    throw;
  } catch (const _BXExceptionInfo& error) {
    return error;
  } catch (const std::bad_alloc&) {
    return {err::outOfMemory, 0};
  } catch (const std::length_error&) {
    return {err::outOfMemory, 0};
  } catch (...) {
    return {err::internal, 0};
  }
}

bool isDamage(BXErrorCode code) {
  constexpr uint32_t fileSubsystem = 0x0A, operatingSystem = 0x0D;
  const uint32_t subsystem = code >> 16 & 0xFF;
  if (subsystem == registeredSubsystem) return false;
  /* A bad offset or file name inside a document can cause unexpectedEnd and fileNotFound. */
  if (subsystem == fileSubsystem || subsystem == operatingSystem)
    return code == err::unexpectedEnd || code == err::fileNotFound;
  return code != 0 && code != err::outOfMemory && code != err::userCanceled && code != err::writeError;
}

void requireStarted() { require(BXThreadBlockExists(), err::notStarted); }

void handToClient(_BXExceptionInfo error) {
  while (BXExceptionFrame* frame = exceptionFrames) {
    if (frame->handler == &BXCxxExceptionFrameHandler) throw error;
    BXExceptionFrame* const previous = frame->previous;
    if (!frame->handler) {
      exceptionFrames = previous;
      frame->code = error.code;
      frame->extra = error.extra;
      longjmp(frame->jump, 1);
    }
    /* The handler may leave by a jump or an exception; the frame then stays linked until its owner pops
     * it. */
    frame->handler(frame, error.code, error.extra);
    exceptionFrames = previous;
  }
  char text[256] = "";
  BXGetErrorString(error.code, text, sizeof text);
  std::fprintf(stderr, "PDF library: error 0x%08X with no exception frame to catch it: %s\n", error.code,
               text);
  std::exit(1);
}

}  // namespace tovk

using namespace tovk;

void BXPushExceptionFrame(BXExceptionFrame* frame, BXExceptionHandler handler) {
  frame->previous = exceptionFrames;
  frame->handler = handler;
  exceptionFrames = frame;
}

void BXPopExceptionFrame() {
  if (exceptionFrames) exceptionFrames = exceptionFrames->previous;
}

BXExceptionFrame** BXGetExceptionFrameListHead() { return &exceptionFrames; }

void BXRaise(BXErrorCode code) { BXRaiseEx(code, 0); }

void BXRaiseEx(BXErrorCode code, uint32_t extra) {
  if (insideLibrary()) throw _BXExceptionInfo{code, extra};
  handToClient({code, extra});
}
