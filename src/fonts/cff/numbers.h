/* The integer encodings that DICT data and Type 2 charstrings share. Type 1 charstrings have those of one and
 * two bytes. */
#pragma once

#include "fonts/bytes.h"

namespace tovk::cffNumbers {

/* Values of an integer's first byte: int16Prefix starts a 16-bit integer, and firstSmallPrefix to
 * lastSmallPrefix start an integer of one or two bytes. */
inline constexpr uint8_t int16Prefix = 28, firstSmallPrefix = 32, lastSmallPrefix = 254;
inline constexpr int oneByteZero = 139, positivePrefix = 247, negativePrefix = 251;
/* The largest magnitudes that fit one and two bytes. */
inline constexpr int largestInOneByte = 107, largestInTwoBytes = 1131;

inline bool startsInteger(uint8_t byte) {
  return byte == int16Prefix || (byte >= firstSmallPrefix && byte <= lastSmallPrefix);
}

/* Reads the rest of the integer that `first` starts. */
inline int readInteger(uint8_t first, ByteReader& reader) {
  if (first == int16Prefix) return reader.i16();
  if (first < positivePrefix) return first - oneByteZero;
  const bool isNegative = first >= negativePrefix;
  const int high = first - (isNegative ? negativePrefix : positivePrefix);
  const int magnitude = (high << 8) + reader.u8() + largestInOneByte + 1;
  return isNegative ? -magnitude : magnitude;
}

/* Writes the shortest form of a value that fits 16 bits. */
inline void writeInteger(ByteWriter& out, int value) {
  const int magnitude = value < 0 ? -value : value;
  if (magnitude <= largestInOneByte) {
    out.u8(static_cast<uint32_t>(value + oneByteZero));
  } else if (magnitude <= largestInTwoBytes) {
    const int prefix = value > 0 ? positivePrefix : negativePrefix;
    out.u16(static_cast<uint32_t>((prefix << 8) + magnitude - largestInOneByte - 1));
  } else {
    out.u8(int16Prefix);
    out.u16(static_cast<uint32_t>(value));
  }
}

}  // namespace tovk::cffNumbers
