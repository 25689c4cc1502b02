/* Big-endian numbers in memory, as fonts, images and profiles have them. Every access is checked. */
#pragma once

#include <cstdint>
#include <span>

#include "support/errors.h"

namespace tovk {

using ByteSpan = std::span<const uint8_t>;

/* For formats that tolerate short data: what lies beyond the end reads as zeros. */
inline constexpr BXErrorCode zerosPastEnd = 0;

/* Raises `pastEnd` for any access outside the data, unless that is `zerosPastEnd`. Each format names its own
 * reader: `using ByteReader = CheckedReader<err::badFontProgram>`. */
template <BXErrorCode pastEnd>
class CheckedReader {
 public:
  explicit CheckedReader(ByteSpan data, size_t position = 0) : data_(data) { seek(position); }

  size_t tell() const { return position_; }
  size_t left() const { return data_.size() - position_; }
  void seek(size_t position) { position_ = atMost(position, data_.size()); }
  void skip(size_t count) { bytes(count); }

  /* Returns the next `count` bytes; with `zerosPastEnd`, fewer at the end of the data. */
  ByteSpan bytes(size_t count) {
    count = atMost(count, left());
    position_ += count;
    return data_.subspan(position_ - count, count);
  }

  /* Up to four bytes as one number. */
  uint32_t number(size_t count) {
    const ByteSpan given = bytes(count);
    uint32_t value = 0;
    for (size_t i = 0; i < count; ++i) value = value << 8 | (i < given.size() ? given[i] : 0);
    return value;
  }
  uint8_t u8() { return static_cast<uint8_t>(number(1)); }
  uint16_t u16() { return static_cast<uint16_t>(number(2)); }
  uint32_t u32() { return number(4); }
  int16_t i16() { return static_cast<int16_t>(u16()); }

 private:
  static size_t atMost(size_t wanted, size_t most) {
    if constexpr (pastEnd != zerosPastEnd) require(wanted <= most, pastEnd);
    return wanted < most ? wanted : most;
  }

  ByteSpan data_;
  size_t position_ = 0;
};

}  // namespace tovk
