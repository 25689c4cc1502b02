/* A font combined with an encoding and a size, for laying out and measuring text. */
#pragma once

#include "platform/fonts/encoding.h"

namespace tovk::gv {

class FontInstance;
using FontInstanceRef = TAVRef<FontInstance>;

class FontInstance : public TAVObject {
 public:
  /* `matrix` transforms widths and boxes; with the identity matrix they are in ems. A null `encoding`
   * selects the font's default encoding. `designVector` applies to multiple-master fonts. Returns null if
   * the encoding does not suit the font. */
  static FontInstanceRef make(const FontRef& font, const Matrix& matrix, bool vertical,
                              const EncodingRef& encoding, std::span<const float> designVector);
  FontInstance(const FontRef& font, const Matrix& matrix, bool vertical, const EncodingRef& encoding)
      : font(font), matrix(matrix), vertical(vertical), encoding(encoding) {}

  /* Returns the glyph of the first code, or 0 if it is unmapped; `length` receives the code's size in
   * bytes. */
  uint32_t GetGlyphID(std::string_view text, size_t& length) const {
    return encoding->glyph(*font, text, length);
  }
  std::vector<uint32_t> GetGlyphIDs(std::string_view text) const;
  double GetWidth(uint32_t glyph) const { return font->width(glyph) * matrix.a; }
  /* Returns the glyph's bounding box, transformed by `matrix`, with y growing downward. The box is
   * relative to the glyph's origin, which in vertical writing is the vertical origin. */
  Rect GetBBox(uint32_t glyph) const;
  /* Applies a feature such as "vert". Returns false when no glyph changed. */
  bool ApplyFeatures(std::span<uint32_t> glyphs, std::string_view feature) const;

  const FontRef font;
  const Matrix matrix;
  const bool vertical;
  const EncodingRef encoding;
};

/* A run of positioned glyphs, ready to be drawn on a graphics port. */
struct Text : graphics::Text {
  Text(const FontRef& font, const Matrix& matrix, std::vector<graphics::Glyph> glyphs,
       const EncodingRef& encoding)
      : graphics::Text(font, matrix, std::move(glyphs)), fontDict(font), encoding(encoding) {}
  const FontRef fontDict;
  /* The encoding of the string that was laid out; null if the Text was made from glyphs. */
  const EncodingRef encoding;
};
graphics::TextRef makeText(const FontRef& font, const Matrix& matrix, std::vector<graphics::Glyph> glyphs);
/* Lays out encoded text on one line from `start`, using the font's advance widths. */
graphics::TextRef makeTextLine(const FontRef& font, const Matrix& matrix, std::string_view text, Point start,
                               const EncodingRef& encoding);

}  // namespace tovk::gv
