/* A font with an encoding and a size: what texts are set and measured with. */
#pragma once

#include "platform/fonts/encoding.h"

namespace tovk::gv {

class FontInstance;
using FontInstanceRef = TAVRef<FontInstance>;

class FontInstance : public TAVObject {
 public:
  /* With the identity matrix widths and boxes are in ems, with a thousandfold one in thousandths. Without an
   * encoding the font reads codes its own way. The design vector is for fonts with several masters. Empty
   * when the encoding does not suit the font. */
  static FontInstanceRef make(const FontRef& font, const Matrix& matrix, bool vertical,
                              const EncodingRef& encoding, std::span<const float> designVector);
  FontInstance(const FontRef& font, const Matrix& matrix, bool vertical, const EncodingRef& encoding)
      : font(font), matrix(matrix), vertical(vertical), encoding(encoding) {}

  /* Of the first code; `length` receives how many bytes it took. 0 for an unknown code. */
  uint32_t GetGlyphID(std::string_view text, size_t& length) const {
    return encoding->glyph(*font, text, length);
  }
  std::vector<uint32_t> GetGlyphIDs(std::string_view text) const;
  double GetWidth(uint32_t glyph) const { return font->width(glyph) * matrix.a; }
  /* With y growing downward. In vertical writing from the glyph's origin there. */
  Rect GetBBox(uint32_t glyph) const;
  /* Applies a feature such as "vert". Returns false when no glyph changed. */
  bool ApplyFeatures(std::span<uint32_t> glyphs, std::string_view feature) const;

  const FontRef font;
  const Matrix matrix;
  const bool vertical;
  const EncodingRef encoding;
};

/* A text for ports. Its glyphs are placed already. */
struct Text : graphics::Text {
  Text(const FontRef& font, const Matrix& matrix, std::vector<graphics::Glyph> glyphs,
       const EncodingRef& encoding)
      : graphics::Text(font, matrix, std::move(glyphs)), fontDict(font), encoding(encoding) {}
  const FontRef fontDict;
  const EncodingRef encoding; /* that its codes were in; empty for a text made of glyphs */
};
graphics::TextRef makeText(const FontRef& font, const Matrix& matrix, std::vector<graphics::Glyph> glyphs);
/* One line of text bytes, which begins at a point; the advances come from the font. */
graphics::TextRef makeTextLine(const FontRef& font, const Matrix& matrix, std::string_view text, Point start,
                               const EncodingRef& encoding);

}  // namespace tovk::gv
