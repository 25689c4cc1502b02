/*
 * Translates between codes and glyph names, and from ZapfDingbats codes to Unicode. The names are
 * compiled in; on first use, one table of pointers to them and one of codes sorted by name are
 * built, and kept for the rest of the run. A lookup by name searches the sorted codes and reads
 * each name through the pointer table, so both must come from the same data.
 */
#include "fonts/encodings/tables.h"

#include <algorithm>
#include <numeric>

#include "support/fixed_text.h"
#include "support/strings.h"

namespace tovk {
namespace {

// The rows must stand in the order of NamedEncoding, whose values index the tables derived from
// this one.
constexpr std::array<FixedText<20>, 256> encodings[] = {
#include "resources/encodings.inc"
};

using NameTables = std::array<GlyphNameTable, std::size(encodings)>;

// The pointers lead into `encodings`, which has static storage, so they stay valid. An empty name
// becomes null.
NameTables pointToNames() {
  NameTables tables;
  for (size_t i = 0; i < tables.size(); ++i)
    std::transform(encodings[i].begin(), encodings[i].end(), tables[i].begin(),
                   [](const auto& name) { return *name.characters ? name.characters : nullptr; });
  return tables;
}

/* The code returned for "bullet", although unused codes have that name too. */
constexpr uint8_t winAnsiBullet = 149;

/* For each encoding, all codes sorted by glyph name. */
using CodesByName = std::array<std::array<uint8_t, 256>, std::size(encodings)>;

// Codes with the same name are ordered by number, so a search finds the lowest: if 32 and 160
// shared a name, 32 would be returned.
CodesByName sortCodes() {
  CodesByName all;
  for (size_t i = 0; i < all.size(); ++i) {
    std::iota(all[i].begin(), all[i].end(), 0);
    std::sort(all[i].begin(), all[i].end(), [&](uint8_t a, uint8_t b) {
      return std::pair<std::string_view, uint8_t>(encodings[i][a], a) <
             std::pair<std::string_view, uint8_t>(encodings[i][b], b);
    });
  }
  return all;
}

}  // namespace

const GlyphNameTable& glyphNamesOf(NamedEncoding encoding) {
  static const NameTables tables = pointToNames();
  return tables[static_cast<size_t>(encoding)];
}

std::optional<uint8_t> PDGlyphListLookup(NamedEncoding encoding, std::string_view name) {
  if (encoding == NamedEncoding::winAnsi && name == "bullet") return winAnsiBullet;
  static const CodesByName sorted = sortCodes();
  const auto& codes = sorted[static_cast<size_t>(encoding)];
  const GlyphNameTable& names = glyphNamesOf(encoding);
  // This comparison must agree with the order made by sortCodes, or the binary search fails.
  const auto found = std::partition_point(codes.begin(), codes.end(),
                                          [&](uint8_t code) { return viewOf(names[code]) < name; });
  // The search stops at the first name not less than `name`, which may be a different one. Null is
  // tested first because it cannot be compared as text.
  if (found == codes.end() || !names[*found] || names[*found] != name) return std::nullopt;
  return *found;
}

char16_t zapfDingbatsCharacter(uint8_t code) {
  /* The Unicode Dingbats block follows the code order of ZapfDingbats, except for symbols that Unicode has
   * in other blocks. Those exceptions are listed first, since the first matching run wins. */
  static constexpr struct {
    // Both bounds are inclusive, and `character` belongs to `first`: 0xAE lies in the run from
    // 0xAC, so it gives 0x2460 + 2 = 0x2462.
    uint8_t first, last;
    char16_t character;
  } runs[] = {{0x20, 0x20, 0x0020}, {0x25, 0x25, 0x260E}, {0x2A, 0x2A, 0x261B}, {0x2B, 0x2B, 0x261E},
              {0x48, 0x48, 0x2605}, {0x6C, 0x6C, 0x25CF}, {0x6E, 0x6E, 0x25A0}, {0x73, 0x73, 0x25B2},
              {0x74, 0x74, 0x25BC}, {0x75, 0x75, 0x25C6}, {0x77, 0x77, 0x25D7}, {0xA8, 0xA8, 0x2663},
              {0xA9, 0xA9, 0x2666}, {0xAA, 0xAA, 0x2665}, {0xAB, 0xAB, 0x2660}, {0xAC, 0xB5, 0x2460},
              {0xD5, 0xD5, 0x2192}, {0xD6, 0xD7, 0x2194}, {0x21, 0x7E, 0x2701}, {0x80, 0x8D, 0x2768},
              {0xA1, 0xEF, 0x2761}, {0xF1, 0xFE, 0x27B1}};
  for (const auto& run : runs)
    if (code >= run.first && code <= run.last) return static_cast<char16_t>(run.character + code - run.first);
  // Reached for 0x00 to 0x1F, 0x7F, 0x8E to 0xA0, 0xF0 and 0xFF.
  return 0;
}

}  // namespace tovk
