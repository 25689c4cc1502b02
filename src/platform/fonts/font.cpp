/*
 * Implements what fonts have in common, whatever their program is: merging overrides into a copy,
 * plain names, tests for scripts and encodings, and vertical forms. The tests work through virtual
 * methods such as cmaps(), glyphOfCharacter() and width(), so a subclass affects them by
 * overriding those. Two of the answers are cached at the first call without a lock, which relies
 * on a font staying on its own thread.
 */
#include "platform/fonts/font.h"

#include <algorithm>

#include "platform/fonts/encoding.h"
#include "platform/fonts/layout.h"
#include "platform/fonts/sfnt_ids.h"

namespace tovk::gv {
namespace {

/* The character that Unicode has for the vertical form of a punctuation mark; 0 for none. */
char32_t verticalCharacter(char32_t character) {
  // The two strings are paired by position, so an insertion must be made at the same place in
  // both; the assertion compares only their lengths. The vertical bar is repeated because two
  // dashes and the long vowel mark share it.
  constexpr std::u32string_view horizontal = U"，、。〖〗…‥—―ー（）｛｝〔〕【】《》〈〉「」『』［］";
  constexpr std::u32string_view vertical = U"︐︑︒︗︘︙︰︱︱︱︵︶︷︸︹︺︻︼︽︾︿﹀﹁﹂﹃﹄﹇﹈";
  static_assert(horizontal.size() == vertical.size());
  const size_t at = horizontal.find(character);
  return at == horizontal.npos ? 0 : vertical[at];
}

std::u16string fromLatin1(std::string_view text) {
  std::u16string units;
  // Without the cast, a signed char would be sign-extended: 0xE9 would become 0xFFE9 instead of
  // 0x00E9.
  for (char c : text) units += static_cast<uint8_t>(c);
  return units;
}

}  // namespace

FontRef Font::copy(const FontRef& font, const FontValues& values) {
  if (!font) return {};
  FontValues all = font->values_;
  if (!values.fontName.empty()) all.fontName = values.fontName;
  if (values.writingScript) all.writingScript = values.writingScript;
  if (values.fontDesc) all.fontDesc = values.fontDesc;
  // The flags are combined with "or", so a copy can gain them but not lose them.
  all.wasEmbedded |= values.wasEmbedded;
  all.emboldened |= values.emboldened;
  return font->copied(std::move(all));
}

std::u16string Font::nativeFullName() const { return fromLatin1(GetFullName()); }

std::u16string Font::GetPlatformMenuName(WritingScript script) const {
  return script == scriptOther ? fromLatin1(GetFamilyName()) : std::u16string();
}

bool Font::hasSymbolCodesOnly() const {
  // The Unicode test matters because a font may have both kinds of cmap; it then does know
  // characters, and the answer is false.
  if (!symbolCodesOnly_)
    symbolCodesOnly_ = GetFontTechnology() == technologyTrueType &&
                       GVFontHasCmap(*this, sfnt::windows, sfnt::windowsSymbol) &&
                       !GVFontHasUnicodeCmap(*this);
  return *symbolCodesOnly_;
}

bool Font::UsesStandardEncoding() const {
  constexpr std::string_view letters[] = {"A", "Z", "a", "z", "zero", "ampersand", "parenleft"};
  // Symbol fonts are ruled out first, as their glyph names could pass the test by accident. After
  // that, one missing name out of the seven is enough for false.
  if (!standard_)
    standard_ = !hasSymbolCodesOnly() &&
                std::ranges::all_of(letters, [&](std::string_view name) { return glyphOfName(name) != 0; });
  return *standard_;
}

bool Font::hasScript(WritingScript script) const {
  // codePages() returns by value, so the vector is kept here: begin() and end() must come from the
  // same one.
  const std::vector<FontCodePage> pages = codePages();
  return GetWritingScript() == script ||
         std::any_of(pages.begin(), pages.end(),
                     [&](const FontCodePage& page) { return page.script == script; });
}

bool Font::HasPropRoman() const {
  // Compares a narrow letter with a wide one: 0.5 and 0.5 em means fixed-width Latin, 0.25 and 0.9
  // proportional. If the font lacks both letters, glyph 0 is compared with itself and the result
  // is false.
  return GetWritingScript() != scriptOther && width(glyphOfCharacter('i')) != width(glyphOfCharacter('W'));
}

bool GVFontHasCmap(const Font& font, uint16_t platform, uint16_t encoding, std::optional<uint16_t> format) {
  return std::ranges::any_of(font.cmaps(), [&](const AvailableCmap& map) {
    return map.platform == platform && map.encoding == encoding && (!format || map.format == format);
  });
}

bool GVFontHasUnicodeCmap(const Font& font) {
  return std::ranges::any_of(
      font.cmaps(), [](const AvailableCmap& map) { return sfnt::isUnicode(map.platform, map.encoding); });
}

const Layout& Font::layout() const {
  // Never deleted, so the reference stays valid even while static objects are destroyed at exit.
  static const auto& none = *new Layout;
  return none;
}
bool Font::HasFeature(std::string_view tag) const { return layout().has(tag); }

/* Normally uses the font's "vert" feature. But some fonts had their glyphs renumbered after that feature
 * was built. To detect them, the feature's vertical form of a corner bracket is compared with the cmap's.
 * If the two differ, Unicode's vertical forms are looked up in the cmap instead. */
uint32_t Font::verticalForm(uint32_t glyph) const {
  const auto byFeature = [&](uint32_t plain) {
    return layout().replaced("vert", static_cast<uint16_t>(plain));
  };
  const uint32_t verticalBracket = glyphOfCharacter(U'﹁');
  // Without a cmap glyph for the vertical bracket there is nothing to compare with, and the
  // feature is used as it is.
  if (verticalBracket == 0 || byFeature(glyphOfCharacter(U'「')) == verticalBracket) return byFeature(glyph);
  const char32_t character = verticalCharacter(characterOfGlyph(glyph));
  // For a fullwidth left parenthesis, this finds the glyph of U+FE35. A glyph without a character,
  // a character outside the table or a form that the font lacks all lead back to the original
  // glyph.
  const uint32_t replaced = character ? glyphOfCharacter(character) : 0;
  return replaced ? replaced : glyph;
}

EncodingRef Font::ownEncoding() const { return Encoding::fromPredefined(predefinedOwn); }

}  // namespace tovk::gv
