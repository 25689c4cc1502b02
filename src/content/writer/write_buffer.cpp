/*
 * Push compares the total with the limit before it stores a block, so the block that would cross
 * it first sends the earlier bytes to the file, which keeps their order. Opening the result
 * flushes the base class and moves the memory out, so it is done once.
 */
#include "content/writer/write_buffer.h"

#include "content/state.h"

namespace tovk {

PDEWriteBuf::PDEWriteBuf(size_t spillThreshold)
    : spillThreshold_(contentState().optimizeForSpeed ? SIZE_MAX : spillThreshold) {}

size_t PDEWriteBuf::Push(const uint8_t* data, size_t count) {
  if (!file_ && memory_.size() + count > spillThreshold_) {
    file_.emplace().Target()->Write(memory_.data(), memory_.size());
    String().swap(memory_);
  }
  if (file_) {
    file_->Target()->Write(data, count);
  } else {
    memory_.append(reinterpret_cast<const char*>(data), count);
  }
  return count;
}

IOStm PDEWriteBuf::PDEWriteBufOpenReadStm() {
  Flush();
  return file_ ? file_->Read() : BXStringReadStmNew(std::move(memory_));
}

}  // namespace tovk
