/* From one form of Unicode text to another, code point by code point. What is malformed becomes U+FFFD. */
#pragma once

#include <string>
#include <string_view>

namespace tovk {

inline constexpr char32_t kReplacementCharacter = 0xFFFD;

/* Takes the first code point off the text, which must not be empty. */
constexpr char32_t takePoint(std::u16string_view& units) {
  const char32_t lead = units[0];
  units.remove_prefix(1);
  if (lead < 0xD800 || lead > 0xDFFF) return lead;
  // Only the lead is consumed here; the unit after it is left to be read as a character of its
  // own.
  if (lead > 0xDBFF || units.empty() || units[0] < 0xDC00 || units[0] > 0xDFFF) return kReplacementCharacter;
  const char32_t trail = units[0];
  units.remove_prefix(1);
  return 0x10000 + ((lead & 0x3FF) << 10) + (trail & 0x3FF);
}

constexpr char32_t takePoint(std::string_view& bytes) {
  const auto lead = static_cast<unsigned char>(bytes[0]);
  bytes.remove_prefix(1);
  if (lead < 0x80) return lead;
  // C0, C1 and bytes from F5 on are no leads, since they could begin only overlong forms or values
  // past U+10FFFF.
  const int more = lead >= 0xC2 && lead < 0xE0   ? 1
                   : lead >= 0xE0 && lead < 0xF0 ? 2
                   : lead >= 0xF0 && lead < 0xF5 ? 3
                                                 : 0;
  if (!more) return kReplacementCharacter;
  char32_t point = lead & (0x3F >> more);
  for (int i = 0; i < more; ++i) {
    // The offending byte stays in the text, so a cut-off sequence gives one U+FFFD and reading
    // resumes right after it.
    if (bytes.empty() || (bytes[0] & 0xC0) != 0x80) return kReplacementCharacter;
    point = point << 6 | (bytes[0] & 0x3F);
    bytes.remove_prefix(1);
  }
  constexpr char32_t least[] = {0, 0x80, 0x800, 0x10000};
  const bool surrogate = point >= 0xD800 && point <= 0xDFFF;
  // Catches what the lead byte cannot show: E0 80 80 is overlong, and ED A0 80 gives the surrogate
  // 0xD800.
  return point < least[more] || surrogate || point > 0x10FFFF ? kReplacementCharacter : point;
}

// The last parameter has no name or use; its type selects between the UTF-16 and the UTF-8
// overload.
template <class String16>
void appendPoint(String16& units, char32_t point, char16_t) {
  if (point >= 0x10000) {
    units += static_cast<char16_t>(0xD800 + ((point - 0x10000) >> 10));
    point = 0xDC00 + (point & 0x3FF);
  }
  units += static_cast<char16_t>(point);
}

template <class String8>
void appendPoint(String8& bytes, char32_t point, char) {
  const int more = point < 0x80 ? 0 : point < 0x800 ? 1 : point < 0x10000 ? 2 : 3;
  constexpr unsigned char marks[] = {0, 0xC0, 0xE0, 0xF0};
  // For U+20AC, `more` is 2: the lead is 0xE0 | 0x2 = E2, and the loop adds 82 and AC.
  bytes += static_cast<char>(marks[more] | point >> (6 * more));
  for (int i = more - 1; i >= 0; --i) bytes += static_cast<char>(0x80 | (point >> (6 * i) & 0x3F));
}

/* utfConvert<std::u16string>(bytes), utfConvert<String>(units) */
template <class To, class Unit>
To utfConvert(std::basic_string_view<Unit> text) {
  // The value_type() argument below picks the appendPoint that fits the result's units.
  To result;
  while (!text.empty()) appendPoint(result, takePoint(text), typename To::value_type());
  return result;
}

}  // namespace tovk
