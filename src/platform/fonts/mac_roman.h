/* Mac Roman, the one-byte text encoding of the Macintosh. Many TrueType fonts have a cmap subtable for it. */
#pragma once

#include <cstdint>
#include <string_view>

namespace tovk::gv {

inline constexpr std::u16string_view macRomanUpperHalf =
    u"\u00C4\u00C5\u00C7\u00C9\u00D1\u00D6\u00DC\u00E1\u00E0\u00E2\u00E4\u00E3\u00E5\u00E7\u00E9\u00E8"
    u"\u00EA\u00EB\u00ED\u00EC\u00EE\u00EF\u00F1\u00F3\u00F2\u00F4\u00F6\u00F5\u00FA\u00F9\u00FB\u00FC"
    u"\u2020\u00B0\u00A2\u00A3\u00A7\u2022\u00B6\u00DF\u00AE\u00A9\u2122\u00B4\u00A8\u2260\u00C6\u00D8"
    u"\u221E\u00B1\u2264\u2265\u00A5\u00B5\u2202\u2211\u220F\u03C0\u222B\u00AA\u00BA\u2126\u00E6\u00F8"
    u"\u00BF\u00A1\u00AC\u221A\u0192\u2248\u2206\u00AB\u00BB\u2026\u00A0\u00C0\u00C3\u00D5\u0152\u0153"
    u"\u2013\u2014\u201C\u201D\u2018\u2019\u00F7\u25CA\u00FF\u0178\u2044\u20AC\u2039\u203A\uFB01\uFB02"
    u"\u2021\u00B7\u201A\u201E\u2030\u00C2\u00CA\u00C1\u00CB\u00C8\u00CD\u00CE\u00CF\u00CC\u00D3\u00D4"
    u"\uF8FF\u00D2\u00DA\u00DB\u00D9\u0131\u02C6\u02DC\u00AF\u02D8\u02D9\u02DA\u00B8\u02DD\u02DB\u02C7";
static_assert(macRomanUpperHalf.size() == 128);

constexpr char32_t macRomanCharacter(uint8_t code) {
  return code < 0x80 ? code : macRomanUpperHalf[code - 0x80u];
}

/* Returns the Mac Roman code of a character, or 0 if it has none. The currency sign maps to the code of
 * the euro, which replaced it. */
constexpr uint8_t macRomanCode(char32_t character) {
  if (character < 0x80) return static_cast<uint8_t>(character);
  if (character > 0xFFFF) return 0;
  const size_t at = macRomanUpperHalf.find(character == 0xA4 ? u'\u20AC' : static_cast<char16_t>(character));
  return at == macRomanUpperHalf.npos ? uint8_t{0} : static_cast<uint8_t>(0x80 + at);
}

}  // namespace tovk::gv
