/* The encodings that the PDF standard defines, as constant tables of glyph names. */
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string_view>

namespace tovk {

/* A glyph name for each one-byte code; null where there is none. */
using GlyphNameTable = std::array<const char*, 256>;

/* The numbers of the first five are also values of PDFontRec::encodingIndex. */
enum class NamedEncoding {
  macRoman,
  macExpert,
  winAnsi,
  standard,
  pdfDoc,
  latin1,
  expert,
  symbol,
  zapfDingbats
};

/* The whole encoding, ASCII included. */
const GlyphNameTable& glyphNamesOf(NamedEncoding encoding);

inline const char* const* PDGetStandardEncodingNames() {
  return glyphNamesOf(NamedEncoding::standard).data();
}
inline const char* const* PDGetWinAnsiEncodingNames() { return glyphNamesOf(NamedEncoding::winAnsi).data(); }

/* Returns the code of a glyph name; if there are several, the one that the PDF standard lists. */
std::optional<uint8_t> PDGlyphListLookup(NamedEncoding encoding, std::string_view name);

/* Returns the Unicode character of a ZapfDingbats code (its glyph names do not identify characters); 0 for
 * an unused code. */
char16_t zapfDingbatsCharacter(uint8_t code);

}  // namespace tovk
