/* Font programs are big-endian numbers in memory. Everything that reads them does so through a ByteReader,
 * which checks each access: whatever lies outside the data raises badFontProgram. */
#pragma once

#include <span>
#include <string_view>

#include "fonts/error_codes.h"
#include "support/memory.h"

namespace tovk {

using ByteSpan = std::span<const uint8_t>;

class ByteReader {
 public:
  explicit ByteReader(ByteSpan data, size_t position = 0) : data_(data) { Seek(position); }

  size_t Tell() const { return position_; }
  size_t Left() const { return data_.size() - position_; }
  void Seek(size_t position) {
    require(position <= data_.size(), err::badFontProgram);
    position_ = position;
  }
  ByteSpan Bytes(size_t count) {
    require(count <= Left(), err::badFontProgram);
    position_ += count;
    return data_.subspan(position_ - count, count);
  }
  void Skip(size_t count) { Bytes(count); }

  uint32_t Number(size_t bytes) {
    uint32_t value = 0;
    for (uint8_t byte : Bytes(bytes)) value = value << 8 | byte;
    return value;
  }
  uint8_t U8() { return static_cast<uint8_t>(Number(1)); }
  uint16_t U16() { return static_cast<uint16_t>(Number(2)); }
  uint32_t U32() { return Number(4); }
  int16_t I16() { return static_cast<int16_t>(U16()); }

 private:
  ByteSpan data_;
  size_t position_ = 0;
};

/* A stretch of the data, which must have it. */
inline ByteSpan bytesAt(ByteSpan data, size_t offset, size_t length) {
  require(rangeFits(offset, length, data.size()), err::badFontProgram);
  return data.subspan(offset, length);
}
inline uint16_t u16At(ByteSpan data, size_t offset) { return ByteReader(data, offset).U16(); }
inline uint32_t u32At(ByteSpan data, size_t offset) { return ByteReader(data, offset).U32(); }

/* Appends big-endian numbers to a vector. */
class ByteWriter {
 public:
  Vector<uint8_t> data;

  void Number(size_t bytes, uint32_t value) {
    while (bytes-- > 0) data.push_back(static_cast<uint8_t>(value >> 8 * bytes));
  }
  void U8(uint32_t value) { Number(1, value); }
  void U16(uint32_t value) { Number(2, value); }
  void U32(uint32_t value) { Number(4, value); }
  void Bytes(ByteSpan bytes) { data.insert(data.end(), bytes.begin(), bytes.end()); }
  void Text(std::string_view text) { data.insert(data.end(), text.begin(), text.end()); }
  /* Writes over what stands at a place. */
  void Patch(size_t offset, size_t bytes, uint32_t value) {
    for (size_t i = 0; i < bytes; ++i) data[offset + i] = static_cast<uint8_t>(value >> 8 * (bytes - 1 - i));
  }
};

}  // namespace tovk
