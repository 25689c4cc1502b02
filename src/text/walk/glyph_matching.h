/* From the codes of a simple font to glyph names, and from those to characters or to another encoding. */
#pragma once

#include <bitset>
#include <optional>

#include "fonts/encodings/encoding_record.h"
#include "tovk/pdword.h"

namespace tovk {

/* The glyph names of a simple font, from the first source that has one: its encoding, its character set, the
 * base encoding that is assumed for it, its embedded program. */
class FontGlyphNames {
 public:
  /* `isLegacy` leaves out the names in TrueType programs, since clients of the legacy engine have stored the
   * word numbers that follow from that. */
  FontGlyphNames(PDFont font, const PDWordFinderOptionsRec& options, bool isLegacy);

  /* Returns null when no source has a name for the code. */
  const char* nameOf(uint8_t code);
  /* Like nameOf, but looks only in the assumed base encoding. */
  const char* baseNameOf(uint8_t code) const;
  bool isDingbats() const { return ownNames_ == &glyphNamesOf(NamedEncoding::zapfDingbats); }

 private:
  const char* programNameOf(uint8_t code);

  const PDFont font_;
  const bool isLegacy_;
  const PDFontEncodingRec* encoding_ = nullptr;
  const GlyphNameTable* ownNames_ = nullptr;
  const GlyphNameTable* baseNames_ = nullptr;
  std::bitset<256> programCodes_; /* those that the embedded program names, not StandardEncoding */
  uint8_t firstBaseCode_ = 0, lastBaseCode_ = 255;
  bool guessesASCII_ = false; /* `baseNames_` only stand in for unknown names of the program */
};

/* Whether `name` is in the null-terminated list `ligatures`, and short enough to be expanded into its
 * letters. */
bool isLigatureName(const char* const* ligatures, std::string_view name);

/* Looks for a glyph name among the 256 `names` and returns its code. Falls back to the name's stem ("A"
 * for "Aacute" or "Asmall"), then to a similar-looking glyph. `likelyCode` is tried first. */
std::optional<uint8_t> PDWordGlyphNameToCode(std::string_view name, const char* const* names,
                                             uint8_t likelyCode);

/* Returns the characters that a glyph name stands for; empty for an unknown name. */
String16 textOfGlyphName(std::string_view name, const char* const* ligatures);

/* Whether word finders of versions 1 and 2 treat this glyph name as punctuation. */
bool isPunctuationName(std::string_view name);

}  // namespace tovk
