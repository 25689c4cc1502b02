/*
 * Finds the character of a glyph name in a sorted table, after cutting off a suffix, and otherwise
 * reads the code point from the hexadecimal digits in names that start with "uni" or "u".
 */
#include "support/text/glyph_names.h"

#include <algorithm>
#include <charconv>

#include "support/fixed_text.h"

namespace tovk {
namespace {

struct GlyphName {
  FixedText<40> name;
  char16_t character;
};

// Must be sorted by name, since unicodeOfGlyphName uses a binary search.
constexpr GlyphName glyphNames[] = {
#include "resources/glyph_names.inc"
};

/* Parses upper-case hexadecimal digits as a code point; 0 if the text holds anything else. */
char32_t numberIn(std::string_view digits) {
  uint32_t value = 0;
  const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), value, 16);
  const bool whole = error == std::errc() && end == digits.data() + digits.size();
  // from_chars also takes lower-case digits, which are refused here.
  return whole && value <= 0x10FFFF &&
                 std::none_of(digits.begin(), digits.end(), [](char c) { return c >= 'a'; })
             ? value
             : 0;
}

}  // namespace

char32_t unicodeOfGlyphName(std::string_view name) {
  // A leading dot starts no suffix: ".notdef" is looked up whole.
  if (name.find('.') != 0) name = name.substr(0, name.find('.'));
  const auto* found = std::lower_bound(std::begin(glyphNames), std::end(glyphNames), name,
                                       [](const GlyphName& g, auto key) { return g.name < key; });
  if (found != std::end(glyphNames) && found->name == name) return found->character;
  if (name.starts_with("uni") && name.size() == 7) return numberIn(name.substr(3));
  if (name.starts_with("u") && name.size() >= 5 && name.size() <= 7) return numberIn(name.substr(1));
  return 0;
}

}  // namespace tovk
