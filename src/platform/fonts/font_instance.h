/* A font with an encoding and a size: what texts are set and measured with. */
#pragma once

#include "platform/fonts/encoding.h"

namespace tovk::gv {

class FontInstance;
using FontInstanceRef = TAVRef<FontInstance>;

class FontInstance : public TAVObject {
 public:
  /* With the identity matrix widths and boxes are in ems, with a thousandfold one in thousandths. */
  static FontInstanceRef make(const FontRef& font, const Matrix& matrix, bool vertical, const EncodingRef& encoding);
  FontInstance(const FontRef& font, const Matrix& matrix, bool vertical, const EncodingRef& encoding)
      : font(font), matrix(matrix), vertical(vertical), encoding(encoding) {}

  /* Of the first code; `length` tells how many bytes it took. 0 for an unknown code. */
  uint32_t GetGlyphID(std::string_view text, size_t& length) const { return encoding->glyph(*font, text, length); }
  std::vector<uint32_t> GetGlyphIDs(std::string_view text) const;
  double GetWidth(uint32_t glyph) const { return font->width(glyph) * matrix.a; }
  /* Left, bottom, right, top. */
  Rect GetBBox(uint32_t glyph) const;

  const FontRef font;
  const Matrix matrix;
  const bool vertical;
  const EncodingRef encoding;
};

/* A text for ports. Its glyphs are placed already. */
graphics::TextRef makeText(const FontRef& font, const Matrix& matrix, std::vector<graphics::Glyph> glyphs);
/* One line of text bytes, which begins at a point; the advances come from the font. */
graphics::TextRef makeTextLine(const FontRef& font, const Matrix& matrix, std::string_view text, Point start, const EncodingRef& encoding);

}  // namespace tovk::gv
