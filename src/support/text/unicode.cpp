/*
 * Converts between UTF-16 in the machine's order and the byte formats UTF-8, UTF-16 and UTF-32.
 * Reading splits the bytes into units, swaps them if the format asks for it, and passes them
 * through one loop that decodes, filters and appends code points. Writing goes the other way,
 * except that UTF-16 is copied unit by unit. The decoders shorten the view they are given, so
 * callers simply loop until it is empty, and they report bad input as invalidCodePoint.
 */
#include "support/text/unicode.h"

#include <bit>
#include <cstring>

namespace tovk {
namespace {

constexpr bool isSurrogate(char32_t c) { return c >= 0xD800 && c <= 0xDFFF; }
constexpr bool isHighSurrogate(char32_t c) { return c >= 0xD800 && c <= 0xDBFF; }
constexpr bool isLowSurrogate(char32_t c) { return c >= 0xDC00 && c <= 0xDFFF; }
constexpr bool isCodePoint(char32_t c) { return c <= 0x10FFFF && !isSurrogate(c); }

// Only the formats with a fixed big-endian order ever need swapping, and only on a little-endian
// machine; the others are in the machine's own order.
bool swapsBytes(int16_t format) {
  constexpr bool littleEndian = std::endian::native == std::endian::little;
  return littleEndian && (format == kBXTextUTF16BE || format == kBXTextUTF32BE);
}

char16_t swapped(char16_t unit) { return __builtin_bswap16(unit); }
char32_t swapped(char32_t unit) { return __builtin_bswap32(unit); }

/* Takes one unit off the front of `bytes`, which need not be aligned. */
template <class Unit>
Unit takeUnit(std::string_view& bytes, bool swap) {
  // Does not check the length, so the caller must first cut off an incomplete last unit, as
  // readUnicode does.
  Unit unit;
  std::memcpy(&unit, bytes.data(), sizeof unit);
  bytes.remove_prefix(sizeof unit);
  return swap ? swapped(unit) : unit;
}

template <class Unit>
void appendUnit(String& bytes, Unit unit, bool swap) {
  if (swap) unit = swapped(unit);
  bytes.append(reinterpret_cast<const char*>(&unit), sizeof unit);
}

/* Takes code points until the text ends or one is 0. */
template <class Text, class Take>
String16 collect(Text text, Take take) {
  String16 result;
  result.reserve(text.size());
  while (!text.empty()) {
    char32_t codePoint = take(text);
    if (codePoint == 0) break;
    // Drops invalidCodePoint from the decoders as well as surrogates and too large values, which
    // UTF-32 input can contain directly.
    if (isCodePoint(codePoint)) appendUTF16(result, codePoint);
  }
  return result;
}

}  // namespace

char32_t BXUTF8Decode(std::string_view& text) {
  uint8_t lead = static_cast<uint8_t>(text[0]);
  text.remove_prefix(1);
  if (lead < 0x80) return lead;
  int following = (lead & 0xE0) == 0xC0 ? 1 : (lead & 0xF0) == 0xE0 ? 2 : (lead & 0xF8) == 0xF0 ? 3 : 0;
  if (!following) return invalidCodePoint;
  constexpr char32_t smallest[] = {0, 0x80, 0x800, 0x10000};
  // The mask keeps the payload of the lead byte: 0x3F >> 2 = 0x0F for a three-byte sequence. E2 82
  // AC thus gives 0x2, then 0x82, then 0x20AC.
  char32_t codePoint = lead & (0x3F >> following);
  for (int i = 0; i < following; ++i) {
    // The byte that breaks the sequence is not consumed, so decoding resumes with it: E2 41 gives
    // one invalid code point and then "A".
    if (text.empty() || (text[0] & 0xC0) != 0x80) return invalidCodePoint;
    codePoint = codePoint << 6 | (text[0] & 0x3F);
    text.remove_prefix(1);
  }
  // Overlong forms fail here. C0 80 would otherwise decode to 0 and end the text.
  return codePoint >= smallest[following] && isCodePoint(codePoint) ? codePoint : invalidCodePoint;
}

char32_t BXUTF16Decode(std::u16string_view& text) {
  char16_t unit = text[0];
  text.remove_prefix(1);
  if (!isSurrogate(unit)) return unit;
  if (!isHighSurrogate(unit) || text.empty() || !isLowSurrogate(text[0])) return invalidCodePoint;
  // D83D DE00 gives 0x10000 + (0x3D << 10) + 0x200 = 0x1F600.
  char32_t codePoint = 0x10000 + ((unit - 0xD800) << 10) + (text[0] - 0xDC00);
  text.remove_prefix(1);
  return codePoint;
}

void appendUTF8(String& text, char32_t c) {
  auto tail = [&](int shift) { text += static_cast<char>(0x80 | (c >> shift & 0x3F)); };
  if (c < 0x80) {
    text += static_cast<char>(c);
  } else if (c < 0x800) {
    text += static_cast<char>(0xC0 | c >> 6);
    tail(0);
  } else if (c < 0x10000) {
    text += static_cast<char>(0xE0 | c >> 12);
    tail(6);
    tail(0);
  } else {
    text += static_cast<char>(0xF0 | c >> 18);
    tail(12);
    tail(6);
    tail(0);
  }
}

void appendUTF16(String16& text, char32_t c) {
  if (c >= 0x10000) {
    text += static_cast<char16_t>(0xD800 + ((c - 0x10000) >> 10));
    // Subtracting 0x10000 would not change the low ten bits, so it is left out: 0x1F600 gives D83D
    // and then DE00.
    c = 0xDC00 + (c & 0x3FF);
  }
  text += static_cast<char16_t>(c);
}

size_t unicodeUnitSize(int16_t format) {
  // Indexed by the format number itself, so the order must follow the numbers of the kBXTextUTF...
  // constants.
  constexpr size_t sizes[] = {2, 2, 1, 4, 4};
  return format >= kBXTextUTF16BE && format <= kBXTextUTF32 ? sizes[format] : 0;
}

String16 readUnicode(std::string_view bytes, int16_t format) {
  size_t unitSize = unicodeUnitSize(format);
  require(unitSize != 0);
  bool swap = swapsBytes(format);
  if (unitSize == 1) return collect(bytes, BXUTF8Decode);
  bytes.remove_suffix(bytes.size() % unitSize);
  if (unitSize == 4)
    return collect(bytes, [&](std::string_view& rest) { return takeUnit<char32_t>(rest, swap); });
  String16 units;
  units.reserve(bytes.size() / 2);
  while (!bytes.empty()) units += takeUnit<char16_t>(bytes, swap);
  return collect(std::u16string_view(units), BXUTF16Decode);
}

String writeUnicode(std::u16string_view text, int16_t format) {
  size_t unitSize = unicodeUnitSize(format);
  require(unitSize != 0);
  bool swap = swapsBytes(format);
  String bytes;
  bytes.reserve(text.size() * unitSize);
  if (unitSize == 2) {
    // Units are not decoded here, so single surrogates are written as they stand, while the other
    // formats drop them.
    for (char16_t unit : text) appendUnit(bytes, unit, swap);
    return bytes;
  }
  while (!text.empty()) {
    char32_t codePoint = BXUTF16Decode(text);
    if (codePoint == invalidCodePoint) continue;
    if (unitSize == 1)
      appendUTF8(bytes, codePoint);
    else
      appendUnit(bytes, codePoint, swap);
  }
  return bytes;
}

std::string_view terminatedUnicode(const void* characters, int16_t format) {
  constexpr char zeros[4] = {};
  // `length` advances by whole units: in UTF-16BE, 01 00 00 41 has two zero bytes in a row but no
  // zero unit. Null gives an empty view.
  size_t unitSize = unicodeUnitSize(format), length = 0;
  const char* bytes = static_cast<const char*>(characters);
  require(unitSize != 0);
  while (bytes && std::memcmp(bytes + length, zeros, unitSize) != 0) length += unitSize;
  return {bytes, length};
}

}  // namespace tovk

BXBool BXIsValidUTF8(const char* bytes, int32_t length) {
  std::string_view text(bytes, bytes && length > 0 ? static_cast<size_t>(length) : 0);
  while (!text.empty()) {
    char32_t codePoint = tovk::BXUTF8Decode(text);
    if (codePoint == tovk::invalidCodePoint) return false;
    // A zero is accepted only as the last byte: "a\0" is valid, "a\0b" is not.
    if (codePoint == 0) return text.empty();
  }
  return true;
}
