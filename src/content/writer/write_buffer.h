/* The buffer that content is written to before it becomes a stream object. It is in memory, and moves to a
 * temporary file beyond `spillThreshold` bytes unless the OptimizeForSpeed preference is set. */
#pragma once

#include <optional>

#include "support/streams/buffered.h"
#include "support/streams/kinds.h"

namespace tovk {

class PDEWriteBuf final : public BufferOutIOStm {
 public:
  static constexpr size_t defaultSpillThreshold = 4 << 20;
  explicit PDEWriteBuf(size_t spillThreshold = defaultSpillThreshold);

  /* Ends the writing, and returns all that was written. */
  IOStm PDEWriteBufOpenReadStm();
  /* For tests: false once the data has moved to a temporary file. */
  bool PDEWriteBufIsInMemory() const { return !file_; }

 private:
  size_t Push(const uint8_t* data, size_t count) override;

  size_t spillThreshold_;
  String memory_;
  std::optional<ScratchStm> file_;
};

}  // namespace tovk
