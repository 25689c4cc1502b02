/*
 * Decodes strings into glyph numbers, measures and substitutes those glyphs, and builds positioned
 * runs for drawing. FontInstance::make rejects a null font, so the methods of an instance it
 * returns use the font without a check. makeTextLine decodes through a temporary instance with a
 * default matrix and applies the caller's matrix itself while placing the glyphs.
 */
#include "platform/fonts/font_instance.h"

#include "platform/fonts/composite_font.h"
#include "platform/fonts/layout.h"

namespace tovk::gv {

FontInstanceRef FontInstance::make(const FontRef& font, const Matrix& matrix, bool vertical,
                                   const EncodingRef& encoding, std::span<const float> designVector) {
  if (!font || (encoding && !encoding->suits(*font))) return {};
  const FontRef designed = designVector.empty() ? FontRef() : font->withDesign(designVector);
  return TAVMake<FontInstance>(designed ? designed : font, matrix, vertical,
                               encoding ? encoding : font->ownEncoding());
}

std::vector<uint32_t> FontInstance::GetGlyphIDs(std::string_view text) const {
  std::vector<uint32_t> glyphs;
  for (size_t length; !text.empty(); text.remove_prefix(length)) {
    const uint32_t glyph = GetGlyphID(text, length);
    // A length of 0 would leave the text as it is and the loop would not end. The glyphs decoded
    // so far are returned.
    if (length == 0) break;
    glyphs.push_back(glyph);
  }
  return glyphs;
}

Rect FontInstance::GetBBox(uint32_t glyph) const {
  const Rect box = font->box(glyph);
  const Point origin = vertical ? font->verticalOrigin(glyph) : Point();
  return matrix.map(Rect{box.x0 - origin.x, box.y0 - origin.y, box.x1 - origin.x, box.y1 - origin.y});
}

bool FontInstance::ApplyFeatures(std::span<uint32_t> glyphs, std::string_view feature) const {
  bool changed = false;
  for (uint32_t& glyph : glyphs) {
    // The upper 16 bits choose a component and the lower 16 a glyph in it: 0x00020005 is glyph 5
    // of component 2. Without such a component, the font's own layout applies.
    const size_t component = glyph >> 16;
    const auto components = font->components();
    const Layout& layout =
        component < components.size() ? components[component].font->layout() : font->layout();
    const uint32_t replaced = (glyph & 0xFFFF0000) | layout.replaced(feature, static_cast<uint16_t>(glyph));
    changed |= replaced != glyph;
    glyph = replaced;
  }
  return changed;
}

graphics::TextRef makeText(const FontRef& font, const Matrix& matrix, std::vector<graphics::Glyph> glyphs) {
  return TAVMake<Text>(font, matrix, std::move(glyphs), EncodingRef());
}

graphics::TextRef makeTextLine(const FontRef& font, const Matrix& matrix, std::string_view text, Point start,
                               const EncodingRef& encoding) {
  const FontInstanceRef instance = FontInstance::make(font, {}, false, encoding, {});
  if (!instance) return {};
  std::vector<graphics::Glyph> glyphs;
  for (uint32_t glyph : instance->GetGlyphIDs(text)) {
    glyphs.push_back({glyph, start});
    // With a width of 0.5 and a matrix that scales by 12, the next glyph starts 6 further on.
    start = start + matrix.mapVector({font->width(glyph), 0});
  }
  return TAVMake<Text>(font, matrix, std::move(glyphs), instance->encoding);
}

}  // namespace tovk::gv
