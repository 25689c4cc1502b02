/* A Font that is backed by one FreeType face. */
#pragma once

#include "platform/fonts/font.h"

namespace tovk::gv {

// Copies share one face: the shared_ptr keeps it alive until the last font that uses it is gone,
// and a change to the state of the Face shows in all of them. What can differ between copies is
// the FontValues held by Font.
class FaceFont : public Font {
 public:
  explicit FaceFont(std::shared_ptr<Face> face, FontValues values)
      : Font(std::move(values)), face_(std::move(face)) {}

  std::string GetFontName() const override;
  std::string GetFamilyName() const override;
  std::string GetStyleName() const override;
  std::string GetFullName() const override;
  std::u16string nativeFullName() const override;
  std::u16string GetPlatformMenuName(WritingScript script) const override;
  std::string faceName() const override;
  std::string GetFontID() const override;

  Technology GetFontTechnology() const override;
  FontType GetFontType() const override;
  bool IsCFF() const override;
  bool HasOutlines() const override;
  uint32_t GetPermissions() const override;
  WritingScript GetWritingScript() const override;
  std::vector<FontCodePage> codePages() const override;
  std::optional<CharacterCollection> GetROS() const override;
  int GetWeightClass() const override;
  int GetStyle() const override;
  FontDesc GetFontDesc() const override;
  Rect GetFontBBox() const override;
  int GetUnitsPerEm() const override;

  uint32_t GetNumGlyphs() const override;
  bool hasGlyph(uint32_t glyph) const override;
  std::vector<AvailableCmap> cmaps() const override;
  std::string GetNthDefaultT1EncGlyphName(uint8_t code) const override;
  std::string glyphName(uint32_t glyph) const override;
  // Font declares a default for `ownNamesFirst`, but this override doesn't repeat it. A call
  // through a FaceFont must therefore pass both arguments, while one through a Font may leave out
  // the second.
  uint32_t glyphOfName(std::string_view name, bool ownNamesFirst) const override;
  uint32_t glyphOfCharacter(char32_t character) const override;
  uint32_t glyphOfCode(uint16_t platform, uint16_t encoding, uint32_t code) const override;
  uint32_t glyphOfCID(uint32_t cid) const override;
  char32_t characterOfGlyph(uint32_t glyph) const override;

  double width(uint32_t glyph) const override;
  Rect box(uint32_t glyph) const override;
  Point verticalOrigin(uint32_t glyph) const override;
  bool outline(uint32_t glyph, Path& out) override;
  const Layout& layout() const override;

  uint32_t GetNumDesignAxes() const override;
  std::vector<float> GetDefaultDesignVector() const override;
  FontRef withDesign(std::span<const float> coordinates) const override;

  std::span<const uint8_t> program() const override;
  int programIndex() const override;
  std::shared_ptr<Face> face() const override { return face_; }

 protected:
  // Font::copy has already merged the overrides, so `values` is taken whole. A subclass with state
  // of its own must override this, as FauxFont does to keep its widths; otherwise its copies would
  // turn into plain FaceFonts.
  FontRef copied(FontValues values) const override { return TAVMake<FaceFont>(face_, std::move(values)); }

  // Only the pointer is const: a font keeps the same face for life, but the Face itself can still
  // be modified through it.
  const std::shared_ptr<Face> face_;

 private:
  bool hasSerifs(const FontDesc& desc) const;
};

}  // namespace tovk::gv
