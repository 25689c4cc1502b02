#include "fonts/cff/dict.h"

#include <charconv>

namespace tovk {
namespace {

/* A number as text, four bits for each character. */
double readReal(ByteReader& reader) {
  String text;
  for (;;) {
    const uint8_t byte = reader.u8();
    for (const int nibble : {byte >> 4, byte & 15}) {
      if (nibble == 15) {
        double value = 0;
        const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
        require(error == std::errc() && end == text.data() + text.size(), err::badFontProgram);
        return value;
      }
      require(nibble != 13 && text.size() < 62, err::badFontProgram);
      text += "0123456789.EE?-"[nibble];
      if (nibble == 12) text += '-';
    }
  }
}

double readOperand(uint8_t byte, ByteReader& reader) {
  if (byte == 28) return reader.i16();
  if (byte == 29) return static_cast<int32_t>(reader.u32());
  if (byte == 30) return readReal(reader);
  if (byte <= 246) return byte - 139;
  if (byte <= 250) return (byte - 247) * 256 + reader.u8() + 108;
  return -(byte - 251) * 256 - reader.u8() - 108;
}

}  // namespace

void cffReadDict(ByteSpan dict, const std::function<void(uint16_t, const Vector<double>&)>& entry) {
  ByteReader reader(dict);
  Vector<double> operands;
  while (reader.left() > 0) {
    const uint8_t byte = reader.u8();
    if ((byte >= 28 && byte <= 30) || (byte >= 32 && byte < 255)) {
      require(operands.size() < 48, err::badFontProgram);
      operands.push_back(readOperand(byte, reader));
    } else {
      entry(byte == 12 ? static_cast<uint16_t>(0x0C00 + reader.u8()) : byte, operands);
      operands.clear();
    }
  }
}

}  // namespace tovk
