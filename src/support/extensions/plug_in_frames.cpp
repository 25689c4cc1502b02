/* Exception frames that the library stores for plug-ins: a plug-in supplies only a callback.
 *
 * A callback usually leaves by longjmp. Its frame therefore stays in the thread's chain while the callback
 * runs, and until the plug-in pops the frame. A second error in that time goes to the enclosing frame. */
#include <deque>

#include "support/extensions/plug_in_frames.h"
#include "support/memory.h"
#include "support/thread_block.h"

namespace tovk {

struct PlugInFrame {
  BXExceptionFrame frame; /* first, so that its address is that of the PlugInFrame */
  void* clientData;
  BRExceptionProc callback;
  bool used;
};

struct PlugInFrameState : BXAlloc {
  std::deque<PlugInFrame, Allocator<PlugInFrame>> frames; /* a deque, so that linked frames never move */
  BXErrorCode lastCode = 0;
};

namespace {

/* Must have no local object with a destructor: the callback may longjmp out of this function. */
uintptr_t callPlugIn(BXExceptionFrame* frame, BXErrorCode code, uint32_t) {
  auto* own = reinterpret_cast<PlugInFrame*>(frame);
  if (own->used) return 0;
  own->used = true;
  block().plugInFrames->lastCode = code;
  own->callback(own->clientData);
  return 0;
}

bool linked(const PlugInFrame& wanted) {
  const BXExceptionFrame* frame = exceptionFrames;
  while (frame && frame != &wanted.frame) frame = frame->previous;
  return frame != nullptr;
}

/* Frees frames that are no longer in the thread's chain: an error unwound past them, or their owner
 * returned without popping them. */
void dropUnlinked(PlugInFrameState& state) {
  while (!state.frames.empty() && !linked(state.frames.back())) state.frames.pop_back();
}

}  // namespace

void plugInFramesInit() { block().plugInFrames = new PlugInFrameState; }

void plugInFramesTerm() {
  delete block().plugInFrames;
  block().plugInFrames = nullptr;
}

}  // namespace tovk

using namespace tovk;

void BRPushExceptionFrame(void* clientData, BRExceptionProc callback) {
  edge([&] {
    require(callback);
    PlugInFrameState& state = *block().plugInFrames;
    dropUnlinked(state);
    state.frames.push_back({{}, clientData, callback, false});
  });
  BXPushExceptionFrame(&block().plugInFrames->frames.back().frame, callPlugIn);
}

void BRPopExceptionFrame() {
  if (!threadBlock) return;
  PlugInFrameState& state = *block().plugInFrames;
  dropUnlinked(state);
  if (state.frames.empty()) return;
  exceptionFrames = state.frames.back().frame.previous;
  state.frames.pop_back();
}

BXErrorCode BRGetExceptionErrorCode() { return threadBlock ? block().plugInFrames->lastCode : 0; }

uintptr_t RestorePlugInFrame(void* jumpBuffer) { longjmp(*static_cast<jmp_buf*>(jumpBuffer), 1); }
