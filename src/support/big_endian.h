/* Numbers as big-endian bytes. CheckedReader (byte_reader.h) reads them. */
#pragma once

#include <string_view>

#include "support/memory.h"

namespace tovk {

/* The signatures, tags and codes that are four characters in a file. */
constexpr uint32_t fourCharacters(std::string_view text) {
  uint32_t code = 0;
  for (const char c : text) code = code << 8 | static_cast<uint8_t>(c);
  return code;
}

/* A character code of a font, as the `length` bytes that stand for it in a string. */
template <class Bytes = String>
Bytes codeBytes(uint32_t code, size_t length) {
  Bytes bytes;
  while (length-- > 0) bytes += static_cast<char>(code >> 8 * length);
  return bytes;
}

}  // namespace tovk
