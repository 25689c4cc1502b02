/*
 * Decodes DICT data, in which operands come before their operator: CffReadDict() gathers numbers
 * until an operator byte arrives, passes both to the callback and starts again with no operands.
 */
#include "fonts/cff/dict.h"

#include <charconv>

#include "fonts/cff/numbers.h"

namespace tovk {
namespace {

constexpr size_t longestReal = 62, mostDictOperands = 48;

/* Reads a real operand, which is stored as decimal text with four bits for each character. */
double readReal(ByteReader& reader) {
  String text;
  for (;;) {
    const uint8_t byte = reader.u8();
    for (const int nibble : {byte >> 4, byte & 15}) {
      if (nibble == nibbleEnd) {
        double value = 0;
        const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
        // An empty or out-of-range number is rejected too.
        requireFont(error == std::errc() && end == text.data() + text.size());
        return value;
      }
      requireFont(nibble != nibbleReserved && text.size() < longestReal);
      // The bytes 0x0A 0x5F give the text 0.5, and the low half after an end nibble is ignored.
      text += "0123456789.EE?-"[nibble];
      if (nibble == nibbleNegativeExponent) text += '-';
    }
  }
}

double readOperand(uint8_t byte, ByteReader& reader) {
  if (byte == cffInt32Prefix) return static_cast<int32_t>(reader.u32());
  return byte == cffRealPrefix ? readReal(reader) : cffNumbers::readInteger(byte, reader);
}

}  // namespace

void CffReadDict(ByteSpan dict, const std::function<void(uint16_t, const Vector<double>&)>& entry) {
  ByteReader reader(dict);
  Vector<double> operands;
  while (reader.left() > 0) {
    const uint8_t byte = reader.u8();
    if (byte == cffInt32Prefix || byte == cffRealPrefix || cffNumbers::startsInteger(byte)) {
      requireFont(operands.size() < mostDictOperands);
      operands.push_back(readOperand(byte, reader));
    } else {
      // Byte 12 takes a second byte, so 12, 7 becomes 0x0C07.
      entry(byte == cffFirstEscaped >> 8 ? static_cast<uint16_t>(cffFirstEscaped + reader.u8()) : byte,
            operands);
      // The callback received a reference to this vector, so it must copy operands it keeps.
      operands.clear();
    }
  }
}

}  // namespace tovk
