/* Font programs are big-endian numbers in memory. Everything that reads them does so through a ByteReader,
 * which checks each access: whatever lies outside the data raises badFontProgram. */
#pragma once

#include <span>
#include <string_view>

#include "fonts/error_codes.h"
#include "support/byte_reader.h"
#include "support/memory.h"

namespace tovk {

/* Raises badFontProgram unless `condition` holds. */
inline void requireFont(bool condition) { require(condition, err::badFontProgram); }

using ByteReader = CheckedReader<err::badFontProgram>;

/* A subspan. Raises badFontProgram when it lies outside the data. */
inline ByteSpan bytesAt(ByteSpan data, size_t offset, size_t length) {
  requireFont(rangeFits(offset, length, data.size()));
  return data.subspan(offset, length);
}
inline uint16_t u16At(ByteSpan data, size_t offset) { return ByteReader(data, offset).u16(); }
inline uint32_t u32At(ByteSpan data, size_t offset) { return ByteReader(data, offset).u32(); }

/* Appends big-endian numbers to a vector. */
class ByteWriter {
 public:
  Vector<uint8_t> data;

  void number(size_t bytes, uint32_t value) {
    while (bytes-- > 0) data.push_back(static_cast<uint8_t>(value >> 8 * bytes));
  }
  void u8(uint32_t value) { number(1, value); }
  void u16(uint32_t value) { number(2, value); }
  void u32(uint32_t value) { number(4, value); }
  void bytes(ByteSpan bytes) { data.insert(data.end(), bytes.begin(), bytes.end()); }
  void text(std::string_view text) { data.insert(data.end(), text.begin(), text.end()); }
  /* Overwrites a number that was written before. */
  void patch(size_t offset, size_t bytes, uint32_t value) {
    for (size_t i = 0; i < bytes; ++i) data[offset + i] = static_cast<uint8_t>(value >> 8 * (bytes - 1 - i));
  }
};

}  // namespace tovk
