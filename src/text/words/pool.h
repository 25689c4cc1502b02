/* An arena for the text, boxes and styles of one page's words: a few chunks instead of an allocation per
 * word. Pointers stay valid until `clear`, and the next page reuses the chunks. */
#pragma once

#include <cstring>
#include <span>

#include "support/memory.h"

namespace tovk {

class PDWordStrPool {
 public:
  static constexpr size_t chunkSize = 1 << 15; /* more than any one array of a word needs */

  /* Copies the items into the pool and returns the copy. */
  template <class T>
  T* PDWordStrPoolAdd(const T* items, size_t count) {
    static_assert(std::is_trivially_copyable_v<T> && alignof(T) <= alignment);
    const size_t size = count * sizeof(T);
    if (size > chunkSize - used_) startChunk();
    void* place = chunks_[chunksInUse_ - 1].get() + used_;
    used_ += (size + alignment - 1) / alignment * alignment;
    return static_cast<T*>(std::memcpy(place, items, size));
  }

  /* Invalidates all items but keeps the chunks. With `wiping` their memory is overwritten. */
  void PDWordStrPoolClear(bool wiping) {
    for (size_t n = 0; wiping && n < chunksInUse_; ++n) wipe(chunks_[n].get(), chunkSize);
    chunksInUse_ = 0;
    used_ = chunkSize;
  }

 private:
  static constexpr size_t alignment = 8;

  void startChunk() {
    if (chunksInUse_ == chunks_.size())
      chunks_.push_back(Owned<char>(static_cast<char*>(BXmallocOrRaise(chunkSize))));
    ++chunksInUse_;
    used_ = 0;
  }

  Vector<Owned<char>> chunks_;
  size_t chunksInUse_ = 0;
  size_t used_ = chunkSize; /* bytes used in the current chunk */
};

}  // namespace tovk
