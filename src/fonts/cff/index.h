/* A CFF INDEX. Nothing is copied: an element is looked up, and checked, when it is asked for. */
#pragma once

#include "fonts/bytes.h"

namespace tovk {

class CffIndex {
 public:
  CffIndex() = default;
  /* Reads the INDEX at the reader's position, and moves the reader past it. */
  explicit CffIndex(ByteReader& reader) : count_(reader.u16()) {
    if (count_ == 0) return;
    offsetSize_ = reader.u8();
    requireFont(offsetSize_ >= 1 && offsetSize_ <= 4);
    offsets_ = reader.bytes((count_ + 1) * offsetSize_);
    requireFont(offsetOf(0) == 1 && offsetOf(count_) >= 1);
    data_ = reader.bytes(offsetOf(count_) - 1);
  }

  size_t size() const { return count_; }
  ByteSpan operator[](size_t i) const {
    requireFont(i < count_);
    const uint32_t begin = offsetOf(i), end = offsetOf(i + 1);
    requireFont(begin >= 1 && begin <= end);
    return bytesAt(data_, begin - 1, end - begin);
  }
  std::string_view text(size_t i) const {
    const ByteSpan bytes = (*this)[i];
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
  }

 private:
  uint32_t offsetOf(size_t i) const { return ByteReader(offsets_, i * offsetSize_).number(offsetSize_); }

  size_t count_ = 0;
  uint8_t offsetSize_ = 0;
  ByteSpan offsets_, data_;
};

}  // namespace tovk
