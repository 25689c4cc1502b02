/* From glyphs back to text. */
#pragma once

#include <unordered_map>

#include "platform/fonts/encoding.h"
#include "platform/fonts/layout.h"

namespace tovk::gv {

/* The codes that glyphs have in an encoding. */
class Translator : public TAVObject {
 public:
  static TAVRef<Translator> make(const EncodingRef& encoding, const FontRef& font);
  Translator(const EncodingRef& encoding, const FontRef& font) : encoding(encoding), font(font) {}

  /* The bytes of the lowest code that shows the glyph; nothing when there is none. */
  std::string TranslateGlyphID(uint32_t glyph);
  /* Text of another encoding in this one; nothing when a character is missing, or one of the two is not for
   * text. */
  std::string TranslateEncoding(const EncodingRef& from, std::string_view text) const;

  const EncodingRef encoding;
  const FontRef font; /* may be missing for TranslateEncoding */

 private:
  void collectCodes();
  std::unordered_map<uint32_t, std::string> codes_;
};

/* The characters that OpenType features turn into a glyph: "f" and "i" for a ligature. */
struct AccessPath {
  std::u16string text;
  std::string feature;
};
std::vector<AccessPath> accessPaths(const FontRef& font, uint32_t glyph);

}  // namespace tovk::gv
