/* A sparse vector by object number, which allocates only the chunks that are written: a small file may
 * have a very high number. */
#pragma once

#include <array>
#include <memory>

#include "support/memory.h"

namespace tovk {

template <class T>
class huge_vector {
 public:
  explicit huge_vector(size_t size = 0) { resize(size); }

  size_t size() const { return size_; }
  /* Only grows. References to elements stay valid. */
  void resize(size_t size) {
    size_ = std::max(size_, size);
    chunks_.resize(size_ / chunkSize + 1);
  }

  T& operator[](size_t index) {
    auto& chunk = chunks_[index / chunkSize];
    if (!chunk) chunk = std::make_unique<Chunk>();
    return chunk->elements[index % chunkSize];
  }
  const T& operator[](size_t index) const {
    static constexpr T untouched{};
    const auto& chunk = chunks_[index / chunkSize];
    return chunk ? chunk->elements[index % chunkSize] : untouched;
  }

  /* The first index after `index` that may have been written to; size() or more when there is none. */
  uint32_t nextUsed(uint32_t index) const {
    for (++index; index < size_ && !chunks_[index / chunkSize];) index += chunkSize - index % chunkSize;
    return index;
  }

 private:
  static constexpr uint32_t chunkSize = 256;
  struct Chunk : BXAlloc {
    std::array<T, chunkSize> elements{};
  };

  Vector<std::unique_ptr<Chunk>> chunks_;
  size_t size_ = 0;
};

}  // namespace tovk
