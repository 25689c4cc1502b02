/* From the codes of a simple font to glyph names, and from those to characters or to another encoding. */
#pragma once

#include <optional>

#include "fonts/encodings/encoding_record.h"
#include "tovk/pdword.h"

namespace tovk {

/* The glyph names of a simple font, from the first source that has one: its encoding, its character set, the
 * base encoding that is assumed for it, its embedded program. */
class FontGlyphNames {
 public:
  FontGlyphNames(PDFont font, const PDWordFinderOptionsRec& options);

  /* Null when no source has one. */
  const char* nameOf(uint8_t code);
  /* Of the assumed base encoding alone. */
  const char* baseNameOf(uint8_t code) const;
  bool isDingbats() const { return ownNames_ == &glyphNamesOf(NamedEncoding::zapfDingbats); }

 private:
  const char* programNameOf(uint8_t code);

  const PDFont font_;
  const PDFontEncodingRec* encoding_ = nullptr;
  const GlyphNameTable* ownNames_ = nullptr;
  const GlyphNameTable* baseNames_ = nullptr;
  uint8_t firstBaseCode_ = 0, lastBaseCode_ = 255;
};

/* Whether a name is in a list that ends with null, and short enough to be spelled out. */
bool isLigatureName(const char* const* ligatures, std::string_view name);

/* The code among 256 `names` of a glyph name, of its stem ("Aacute", "Asmall"), or of a glyph that looks much
 * the same. `likelyCode` is tried first. */
std::optional<uint8_t> PDWordGlyphNameToCode(std::string_view name, const char* const* names,
                                             uint8_t likelyCode);

/* The characters that a glyph name stands for; none when it tells nothing. */
String16 textOfGlyphName(std::string_view name, const char* const* ligatures);

/* What the legacy engine takes for punctuation. */
bool isPunctuationName(std::string_view name);

}  // namespace tovk
