/*
 * Imitates a font from its widths and style by scaling the glyphs of a standard font horizontally.
 * makeFauxFont picks the base font and hands its face to a FauxFont, which converts the widths to
 * a table by glyph once, at construction. Afterwards width() reads that table, and box() and
 * outline() take their scale from it through stretch().
 */
#include "platform/fonts/faux_font.h"

#include <algorithm>
#include <unordered_map>

#include "platform/fonts/face_font.h"

namespace tovk::gv {
namespace {

/* A font counts as bold if its stem width is at least this, in thousandths of an em. Regular fonts have 70
 * to 95, bold ones 120 to 170. */
constexpr double boldStem = 115;

class FauxFont : public FaceFont {
 public:
  FauxFont(const Font& base, const FauxValues& faux, FontValues values)
      : FaceFont(base.face(), std::move(values)), faux_(faux) {
    for (int code = 0; code < 256; ++code) {
      const char byte = static_cast<char>(code);
      size_t length;
      const uint32_t glyph =
          faux.widths[static_cast<size_t>(code)] > 0 ? faux.encoding->glyph(base, {&byte, 1}, length) : 0;
      // If several codes share a glyph, the lowest code wins, since try_emplace leaves an existing
      // entry alone. A width of 600 is stored as 0.6 em.
      if (glyph != 0) widths_.try_emplace(glyph, faux.widths[static_cast<size_t>(code)] / 1000.0);
    }
    // Runs after the codes, so a width given by code takes precedence over one given by character.
    for (const auto& [character, width] : faux.characterWidths)
      if (const uint32_t glyph = width > 0 ? base.glyphOfCharacter(character) : 0)
        widths_.try_emplace(glyph, width / 1000.0);
  }

  std::string GetFamilyName() const override { return GetFontName(); }
  std::string GetFullName() const override { return GetFontName(); }
  std::string GetFontID() const override { return {}; }
  Technology GetFontTechnology() const override { return technologyType1; }
  FontType GetFontType() const override { return typeType1; }
  bool IsCFF() const override { return false; }
  std::string GetNthDefaultT1EncGlyphName(uint8_t code) const override {
    return faux_.encoding->GetNthName(code);
  }

  double width(uint32_t glyph) const override {
    const auto found = widths_.find(glyph);
    return found == widths_.end() ? FaceFont::width(glyph) : found->second;
  }
  Rect box(uint32_t glyph) const override { return stretch(glyph).map(FaceFont::box(glyph)); }
  bool outline(uint32_t glyph, Path& out) override {
    // A path of its own keeps the scaling away from what `out` already holds, and a failure leaves
    // `out` unchanged.
    Path path;
    if (!FaceFont::outline(glyph, path)) return false;
    out.append(path, stretch(glyph));
    return true;
  }
  std::span<const uint8_t> program() const override { return {}; }

 protected:
  FontRef copied(FontValues values) const override {
    return TAVMake<FauxFont>(*this, faux_, std::move(values));
  }

 private:
  // The divisor has to be the face's own width, not width(). A glyph of 0.5 em that should take
  // 0.6 is scaled by 1.2. The factor is 1 for a glyph without an entry, and also for one of zero
  // width, where the division would fail.
  Matrix stretch(uint32_t glyph) const {
    const double own = FaceFont::width(glyph);
    return {own > 0 ? width(glyph) / own : 1};
  }

  const FauxValues faux_;
  std::unordered_map<uint32_t, double> widths_;
};

bool isMonospaced(const FauxValues& faux) {
  std::vector<int16_t> widths(faux.widths.begin(), faux.widths.end());
  for (const auto& [character, width] : faux.characterWidths) widths.push_back(width);
  std::erase_if(widths, [](int16_t width) { return width <= 0; });
  // At least three positive widths must remain, all equal; the size test also keeps widths[0] from
  // being read in an empty vector.
  return widths.size() > 2 && std::ranges::count(widths, widths[0]) == std::ssize(widths);
}

}  // namespace

FontRef makeFauxFont(const FontDesc& style, const FauxValues& faux, const TAVRef<FontSet>& fonts,
                     const FontValues& values) {
  static constexpr const char* standard[3][4] = {
      {"Helvetica", "Helvetica-Oblique", "Helvetica-Bold", "Helvetica-BoldOblique"},
      {"Times-Roman", "Times-Italic", "Times-Bold", "Times-BoldItalic"},
      {"Courier", "Courier-Oblique", "Courier-Bold", "Courier-BoldOblique"}};
  if (!fonts || !faux.encoding) return {};
  // The widths decide on Courier, before the serif flag is looked at; the fixedPitch flag plays no
  // part. In `member`, italic adds 1 and bold 2: a proportional serif style with an italicAngle of
  // -12 and a stemWidth of 140 gives [1][3], Times-BoldItalic.
  const int family = isMonospaced(faux) ? 2 : style.flags & serif ? 1 : 0;
  const int member =
      (style.flags & italic || style.italicAngle != 0 ? 1 : 0) + (style.stemWidth >= boldStem ? 2 : 0);
  const FontRef base = fonts->FindFontSimple(standard[family][member]);
  if (!base || !base->face()) return {};
  FontValues all = values;
  all.fontDesc = all.fontDesc.value_or(style);
  if (all.fontName.empty()) all.fontName = base->GetFontName();
  return TAVMake<FauxFont>(*base, faux, std::move(all));
}

}  // namespace tovk::gv
