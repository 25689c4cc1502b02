/*
 * Translates between fonts and LOGFONTA descriptions in both directions. GetWinLOGFONT derives a
 * description from a font's names, style and code pages; DescribedFonts::create goes the other
 * way, collecting the fonts with the right name and choosing the closest. Face names are cut to
 * the same length in both directions, so a description made here can find its font again. The only
 * state is the list of added fonts, which is searched before the installed ones.
 */
#include "platform/fonts/described.h"

#include <algorithm>
#include <cstring>

#include "platform/fonts/sfnt_ids.h"

namespace tovk::gv {
namespace {

// Five 4-byte numbers, eight single bytes and a 32-byte name: 20 + 8 + 32 = 60. A declaration with
// 8-byte integers would fail here.
static_assert(sizeof(LOGFONTA) == 60);

constexpr size_t longestFaceName = sizeof(LOGFONTA::lfFaceName) - 1;
constexpr int regularWeight = 400;

/* Returns the script that the font is made for; if it serves several, the first of its CJK scripts. */
WritingScript scriptOf(const Font& font) {
  if (const WritingScript script = font.GetWritingScript(); script != scriptOther) return script;
  const std::vector<FontCodePage> pages = font.codePages();
  const auto cjk =
      std::ranges::find_if(pages, [](const FontCodePage& page) { return page.script != scriptOther; });
  return cjk == pages.end() ? scriptOther : cjk->script;
}

// The symbol code page alone is not enough, since a font with the standard encoding may list it
// too.
bool isSymbolFont(const Font& font) {
  const std::vector<FontCodePage> pages = font.codePages();
  const bool hasSymbolPage = std::ranges::count(pages, symbolCodePage, &FontCodePage::codePage) > 0;
  return GVFontHasCmap(font, sfnt::windows, sfnt::windowsSymbol) ||
         (hasSymbolPage && !font.UsesStandardEncoding());
}

// A CJK script takes precedence; the symbol test decides only among the remaining fonts.
uint8_t characterSetOf(const Font& font) {
  enum : uint8_t { western = 0, symbols = 2, shiftJIS = 128, hangul = 129, gb2312 = 134, big5 = 136 };
  switch (scriptOf(font)) {
    case scriptJapanese: return shiftJIS;
    case scriptKorean: return hangul;
    case scriptSimplifiedChinese: return gb2312;
    case scriptTraditionalChinese: return big5;
    default: return isSymbolFont(font) ? symbols : western;
  }
}

// The order of the tests matters: a fixed-pitch font with serifs is reported as Modern, not Roman.
uint8_t pitchAndFamilyOf(const Font& font) {
  const uint32_t flags = font.GetFontDesc().flags;
  if (flags & fixedPitch) return kLogFontFixedPitch | kLogFontFamilyModern;
  if (flags & script) return kLogFontVariablePitch | kLogFontFamilyScript;
  if (isSymbolFont(font)) return kLogFontVariablePitch | kLogFontFamilyDecorative;
  return kLogFontVariablePitch | (flags & serif ? kLogFontFamilyRoman : kLogFontFamilySwiss);
}

// The font's names are cut to 31 bytes but `name` is not, so a longer `name` matches nothing.
bool isCalled(const Font& font, std::string_view name) {
  return font.GetFamilyName().substr(0, longestFaceName) == name ||
         font.GetFullName().substr(0, longestFaceName) == name;
}

}  // namespace

void setFaceName(LOGFONTA& description, std::string_view name) {
  // Supplies the terminator, which string_view::copy does not write, and clears the rest of an
  // earlier, longer name.
  std::ranges::fill(description.lfFaceName, '\0');
  name.copy(description.lfFaceName, longestFaceName);
}

std::optional<LOGFONTA> GetWinLOGFONT(const Font& font) {
  if (font.GetFontID().empty()) return std::nullopt;
  // Members that are not named here, such as the height, become zero.
  LOGFONTA description = {.lfWeight = font.GetWeightClass(),
                          .lfItalic = (font.GetStyle() & styleItalic) != 0,
                          .lfCharSet = characterSetOf(font),
                          .lfPitchAndFamily = pitchAndFamilyOf(font)};
  setFaceName(description, font.GetFamilyName());
  return description;
}

FontRef DescribedFonts::addResource(const std::string& path) {
  const FontRef font = Font::fromFile(path, 0);
  if (!font || font->program().empty()) return {};
  added_.insert(added_.begin(), font);
  return font;
}

void DescribedFonts::removeResource(const FontRef& font) { std::erase(added_, font); }

std::vector<FontRef> DescribedFonts::listFamily(std::string_view name, FontSet* installed) const {
  std::vector<FontRef> found;
  const auto collect = [&](const std::vector<FontRef>& fonts) {
    std::ranges::copy_if(fonts, std::back_inserter(found),
                         [&](const FontRef& font) { return isCalled(*font, name); });
  };
  collect(added_);
  // One added font hides all installed fonts of that name. If only the bold of a family was added,
  // a request for its regular weight gets the bold.
  if (found.empty() && installed)
    for (const FontSet::Family& family : installed->families()) collect(family.fonts);
  return found;
}

FontRef DescribedFonts::create(const LOGFONTA& description, FontSet* installed) const {
  // The length is bounded because the array may lack a terminator.
  const std::string_view name(description.lfFaceName, strnlen(description.lfFaceName, longestFaceName));
  // A weight of 0 expresses no preference. The 64-bit type keeps the subtraction below from
  // overflowing for extreme values.
  const int64_t weight = description.lfWeight != 0 ? description.lfWeight : regularWeight;
  const auto distance = [&](const FontRef& font) {
    const bool otherSlant = ((font->GetStyle() & styleItalic) != 0) != (description.lfItalic != 0);
    // Pairs compare slant first. For italic 700, an italic of weight 400 scores (false, 300) and
    // beats an upright of weight 700 at (true, 0). On a tie min_element keeps the earlier font,
    // which among added fonts is the newer.
    return std::pair(otherSlant, std::abs(font->GetWeightClass() - weight));
  };
  const std::vector<FontRef> fonts = listFamily(name, installed);
  return fonts.empty() ? FontRef() : *std::ranges::min_element(fonts, {}, distance);
}

}  // namespace tovk::gv
