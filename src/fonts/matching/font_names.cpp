#include "fonts/matching/font_names.h"

#include <algorithm>
#include <array>

#include "fonts/realization/state.h"
#include "support/strings.h"

namespace tovk {
namespace {

constexpr size_t longestName = 63;
constexpr uint32_t tagLetters = 6, tagCount = 26 * 26 * 26 * 26 * 26 * 26;
constexpr uint32_t tagStep = 6221; /* coprime to tagCount, so steps of this size reach every subset tag */

void appendEscaped(String& text, uint8_t byte) {
  constexpr std::string_view digits = "0123456789abcdef";
  text.append({'#', digits[byte >> 4], digits[byte & 0xF]});
}

uint32_t tagNumberOf(std::string_view name, uint64_t salt) {
  constexpr uint64_t fnvPrime = 0x100000001B3, fnvBasis = 0xCBF29CE484222325;
  uint64_t hash = fnvBasis ^ salt;
  for (char c : name) hash = (hash ^ static_cast<uint8_t>(c)) * fnvPrime;
  return static_cast<uint32_t>(hash % tagCount);
}

/* Returns `name` with a subset tag such that no UniqueFontName of the thread has the result. */
String PDFontMakeUniqueSubsetName(std::string_view name, uint64_t salt) {
  const std::string_view stem = withoutSubsetTag(name).substr(0, longestName - tagLetters - 1);
  const Set<String>& taken = realizationState().subsetNames;
  const uint64_t first = tagNumberOf(name, salt);
  /* The first retry after a collision jumps ahead by as many steps as there are names taken. Otherwise
   * many fonts with one name would all probe the same tags, in quadratic time. */
  for (uint64_t steps = 0;; steps = std::max<uint64_t>(steps + 1, taken.size())) {
    String text =
        PDFontNameMakeDocTag(static_cast<uint32_t>((first + steps * tagStep) % tagCount)).append(stem);
    if (!taken.contains(text)) return text;
  }
}

}  // namespace

String PDFontNameStripSpaces(std::string_view name) {
  String stripped(name.substr(name.starts_with('@')));
  std::erase(stripped, ' ');
  return stripped;
}

bool equalsIgnoringCase(std::string_view a, std::string_view b) {
  return std::ranges::equal(a, b, [](char x, char y) { return BXtolower(x) == BXtolower(y); });
}

std::string_view styleSuffix(uint8_t style) {
  constexpr std::string_view suffixes[] = {"", ",Italic", ",Bold", ",BoldItalic"};
  return suffixes[style & (kFontItalic | kFontBold)];
}

StyledName PDFontNameStripStyleSuffix(std::string_view name) {
  for (uint8_t style : std::array<uint8_t, 3>{kFontItalic, kFontBold | kFontItalic, kFontBold})
    if (const size_t at = name.find(styleSuffix(style)); at != name.npos) return {name.substr(0, at), style};
  return {name};
}

std::optional<std::string_view> PDFontNameStripSuffixes(std::initializer_list<std::string_view> suffixes,
                                                        std::string_view name) {
  for (std::string_view suffix : suffixes)
    if (name.size() > suffix.size() && name.ends_with(suffix))
      return name.substr(0, name.size() - suffix.size());
  return std::nullopt;
}

String PDFontNameEscape(std::string_view name) {
  constexpr std::string_view delimiters = "#%()/<>[]{}";
  String escaped;
  for (char c : name) {
    if (escaped.size() + 3 > longestName) break;
    const auto byte = static_cast<uint8_t>(c);
    if (byte <= ' ' || byte > 127 || delimiters.find(c) != delimiters.npos)
      appendEscaped(escaped, byte);
    else
      escaped += c;
  }
  return escaped;
}

String PDFontNameMakeDocTag(uint32_t number) {
  String tag;
  for (uint32_t i = 0; i < tagLetters; ++i, number /= 26) tag += static_cast<char>('A' + number % 26);
  return tag + '+';
}

UniqueFontName::UniqueFontName(std::string_view name, uint64_t salt)
    : text_(PDFontMakeUniqueSubsetName(name, salt)) {
  realizationState().subsetNames.insert(text_);
}

UniqueFontName::~UniqueFontName() { realizationState().subsetNames.erase(text_); }

String PDFontMakeHashedSubsetName(std::string_view name) {
  std::array<uint8_t, 8> sums = {};
  size_t next = 0;
  for (char c : name)
    if (c != ' ') sums[next++ % sums.size()] += static_cast<uint8_t>(c);
  String hashed;
  for (uint8_t sum : sums) appendEscaped(hashed, sum);
  return hashed;
}

}  // namespace tovk
