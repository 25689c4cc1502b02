/*
 * Answers lookups in the predefined CFF tables, which are stored as runs of consecutive string
 * IDs. Encodings are expanded to full arrays at compile time, while charsets are walked run by run
 * at each call. String IDs, charsets and encodings index arrays unchecked, so callers must keep
 * them in range.
 */
#include "fonts/cff/standard.h"

#include <algorithm>
#include <numeric>
#include <span>

#include "support/fixed_text.h"

namespace tovk {
namespace {

#include "resources/cff_tables.inc"

static_assert(std::size(standardStrings) == cffStandardStrings);

// A run with code 32, count 3 and string 1 gives codes 32 to 34 the strings 1 to 3. Codes outside
// the runs stay 0.
constexpr std::array<uint16_t, 256> encodingOf(std::span<const EncodingRun> runs) {
  std::array<uint16_t, 256> strings{};
  for (const EncodingRun& run : runs)
    for (uint16_t i = 0; i < run.count; ++i) strings[run.code + i] = static_cast<uint16_t>(run.string + i);
  return strings;
}

// The order must match the values of CffPredefinedEncoding and, below, CffPredefinedCharset.
constexpr std::array<uint16_t, 256> encodings[] = {encodingOf(standardEncoding), encodingOf(expertEncoding)};
constexpr std::span<const StringRun> charsets[] = {isoAdobeCharset, expertCharset, expertSubsetCharset};

}  // namespace

std::string_view cffStandardString(uint16_t id) { return standardStrings[id]; }

std::optional<uint16_t> cffStandardStringId(std::string_view text) {
  // String IDs in the order of their texts, sorted once at the first call for the binary search.
  static const auto byText = [] {
    std::array<uint16_t, cffStandardStrings> ids;
    std::iota(ids.begin(), ids.end(), uint16_t{0});
    std::sort(ids.begin(), ids.end(),
              [](uint16_t a, uint16_t b) { return cffStandardString(a) < cffStandardString(b); });
    return ids;
  }();
  auto found = std::lower_bound(byText.begin(), byText.end(), text,
                                [](uint16_t id, auto key) { return cffStandardString(id) < key; });
  if (found == byText.end() || cffStandardString(*found) != text) return std::nullopt;
  return *found;
}

std::optional<uint16_t> cffCharsetString(int charset, size_t glyph) {
  for (const StringRun& run : charsets[charset]) {
    if (glyph < run.count) return static_cast<uint16_t>(run.first + glyph);
    glyph -= run.count;
  }
  return std::nullopt;
}

const std::array<uint16_t, 256>& cffEncoding(int encoding) { return encodings[encoding]; }

}  // namespace tovk
