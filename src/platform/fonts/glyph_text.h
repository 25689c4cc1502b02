/* From glyphs back to text. */
#pragma once

#include <unordered_map>

#include "platform/fonts/encoding.h"
#include "platform/fonts/layout.h"

namespace tovk::gv {

/* Finds the codes that a font's glyphs have in an encoding. */
class Translator : public TAVObject {
 public:
  static TAVRef<Translator> make(const EncodingRef& encoding, const FontRef& font);
  Translator(const EncodingRef& encoding, const FontRef& font) : encoding(encoding), font(font) {}

  /* Returns the bytes of the lowest code that maps to the glyph; empty if there is none. */
  std::string TranslateGlyphID(uint32_t glyph);
  /* Converts text from the encoding `from` to this one. Returns an empty string if a character cannot be
   * converted, or either encoding is not a character encoding. Nothing in the library calls it. */
  std::string TranslateEncoding(const EncodingRef& from, std::string_view text) const;

  const EncodingRef encoding;
  const FontRef font; /* may be null if only TranslateEncoding is used */

 private:
  void collectCodes();
  std::unordered_map<uint32_t, std::string> codes_;
};

/* One way to produce a glyph: the characters that an OpenType feature turns into that glyph, such as "f"
 * and "i" for a ligature. */
struct AccessPath {
  std::u16string text;
  std::string feature;
};
std::vector<AccessPath> NewGlyphAccess(const FontRef& font, uint32_t glyph);

}  // namespace tovk::gv
