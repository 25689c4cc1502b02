#include "platform/fonts/font_instance.h"

namespace tovk::gv {

FontInstanceRef FontInstance::make(const FontRef& font, const Matrix& matrix, bool vertical, const EncodingRef& encoding) {
  return font && encoding ? TAVMake<FontInstance>(font, matrix, vertical, encoding) : FontInstanceRef();
}

std::vector<uint32_t> FontInstance::GetGlyphIDs(std::string_view text) const {
  std::vector<uint32_t> glyphs;
  for (size_t length; !text.empty(); text.remove_prefix(length)) {
    const uint32_t glyph = GetGlyphID(text, length);
    if (length == 0) break;
    glyphs.push_back(glyph);
  }
  return glyphs;
}

Rect FontInstance::GetBBox(uint32_t glyph) const {
  const Rect box = font->box(glyph);
  return matrix.map(Rect{box.x0, -box.y1, box.x1, -box.y0});
}

graphics::TextRef makeText(const FontRef& font, const Matrix& matrix, std::vector<graphics::Glyph> glyphs) {
  return TAVMake<graphics::Text>(font, matrix, std::move(glyphs));
}

graphics::TextRef makeTextLine(const FontRef& font, const Matrix& matrix, std::string_view text, Point start, const EncodingRef& encoding) {
  const FontInstanceRef instance = FontInstance::make(font, {}, false, encoding);
  if (!instance) return {};
  std::vector<graphics::Glyph> glyphs;
  for (uint32_t glyph : instance->GetGlyphIDs(text)) {
    glyphs.push_back({glyph, start});
    start = start + matrix.mapVector({font->width(glyph), 0});
  }
  return makeText(font, matrix, std::move(glyphs));
}

}  // namespace tovk::gv
