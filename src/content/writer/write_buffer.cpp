#include "content/writer/write_buffer.h"

#include "content/state.h"

namespace tovk {

PDEWriteBuf::PDEWriteBuf(size_t spillThreshold)
    : spillThreshold_(contentState().optimizeForSpeed ? SIZE_MAX : spillThreshold) {}

size_t PDEWriteBuf::Push(const uint8_t* data, size_t count) {
  if (!file_ && memory_.size() + count > spillThreshold_) {
    file_.emplace().Target()->Write(memory_.data(), memory_.size());
    Vector<uint8_t>().swap(memory_);
  }
  if (file_) {
    file_->Target()->Write(data, count);
  } else {
    const size_t used = memory_.size();
    memory_.resize(used + count);
    std::copy_n(data, count, memory_.data() + used);
  }
  return count;
}

IOStm PDEWriteBuf::PDEWriteBufOpenReadStm() {
  Flush();
  return file_ ? file_->Read() : BXVectorReadStmNew(std::move(memory_));
}

}  // namespace tovk
