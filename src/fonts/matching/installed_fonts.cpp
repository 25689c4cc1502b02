#include "fonts/matching/installed_fonts.h"

#include <algorithm>

#include "fonts/encodings/tables.h"
#include "fonts/matching/font_index.h"
#include "fonts/matching/font_names.h"
#include "platform/fonts/sfnt_ids.h"

namespace tovk {
namespace {

/* Equivalent font names, one group for each standard font, in the order of standardFonts(). In each group
 * the best font comes first. */
using AliasGroup = std::array<std::string_view, 6>;
constexpr AliasGroup aliasGroups[] = {
    {"TimesNewRomanPSMT", "Times-Roman", "TimesNewRoman", "TimesNewRomanPS"},
    {"TimesNewRomanPS-BoldMT", "Times-Bold", "TimesNewRoman,Bold", "TimesNewRomanPS-Bold",
     "TimesNewRoman-Bold"},
    {"TimesNewRomanPS-ItalicMT", "Times-Italic", "TimesNewRoman,Italic", "TimesNewRomanPS-Italic",
     "TimesNewRoman-Italic"},
    {"TimesNewRomanPS-BoldItalicMT", "Times-BoldItalic", "TimesNewRoman,BoldItalic",
     "TimesNewRomanPS-BoldItalic", "TimesNewRoman-BoldItalic"},
    {"ArialMT", "Helvetica", "Arial"},
    {"Arial-BoldMT", "Helvetica-Bold", "Arial,Bold", "Arial-Bold", "Helvetica,Bold"},
    {"Arial-ItalicMT", "Helvetica-Oblique", "Arial,Italic", "Arial-Italic", "Helvetica,Italic",
     "Helvetica-Italic"},
    {"Arial-BoldItalicMT", "Helvetica-BoldOblique", "Arial,BoldItalic", "Arial-BoldItalic",
     "Helvetica,BoldItalic", "Helvetica-BoldItalic"},
    {"Courier", "Quillmono", "CourierNew", "CourierNewPSMT"},
    {"Courier-Bold", "Quillmono-Bold", "CourierNew,Bold", "Courier,Bold", "CourierNewPS-BoldMT",
     "CourierNew-Bold"},
    {"Courier-Oblique", "Quillmono-Oblique", "CourierNew,Italic", "Courier,Italic", "CourierNewPS-ItalicMT",
     "CourierNew-Italic"},
    {"Courier-BoldOblique", "Quillmono-BoldOblique", "CourierNew,BoldItalic", "Courier,BoldItalic",
     "CourierNewPS-BoldItalicMT", "CourierNew-BoldItalic"},
    {"Symbol", "SymbolMT"},
    {"ZapfDingbats", "ZemraPiStd"}};

/* The PDFDocEncoding codes of three groups of glyphs: those only in the Windows character set, those only
 * in the Macintosh character set, and those in neither. */
constexpr std::string_view windowsGlyphs =
    "\xD0\xA0\x97\xDE\xDD\x99\xF0\xD7\xBD\xBC\xB9\xFE\xBE\xB3\xB2\xFD\x9E";
constexpr std::string_view macintoshGlyphs = "\x18\x19\x1B\x9A\x93\x94\x87\x1C\x1D\x1E";
constexpr std::string_view furtherGlyphs = "\x95\x9B\x8A";

bool GVFontHasGlyphsForCodes(const gv::Font& font, std::string_view codes) {
  const GlyphNameTable& names = glyphNamesOf(NamedEncoding::pdfDoc);
  return std::ranges::all_of(codes,
                             [&](char code) { return font.glyphOfName(names[static_cast<uint8_t>(code)]); });
}

/* Finds an installed font under any alias of a standard font. Only PostScript names are looked up, so
 * using a standard font never builds the name index (font_index.h), which would open every installed font. */
gv::FontRef PDFontFindInAliasGroup(PDFont font, std::string_view name, const StandardFont& standard) {
  const std::span<const std::string_view> group = aliasesOf(standard);
  const gv::Technology own = font->subtype == atoms::Type1 ? gv::technologyType1 : gv::technologyTrueType;
  gv::FontRef found;
  const auto accepts = [&](std::string_view candidate, std::optional<gv::Technology> technology) {
    found = findInstalledFont(candidate, technology);
    return found && (!standard.isLatin() || PDFontHasExtraGlyphs(*found, font));
  };
  const bool wantsPiFont = standard.encoding == NamedEncoding::zapfDingbats && own == gv::technologyType1;
  const bool any = accepts(name, own) || (wantsPiFont && accepts("ZemraPiStd", own)) || accepts(name, {}) ||
                   accepts(standard.name, gv::technologyType1) ||
                   std::ranges::any_of(group, [&](std::string_view other) { return accepts(other, {}); });
  return any ? found : gv::FontRef();
}

}  // namespace

std::span<const std::string_view> aliasesOf(const StandardFont& font) {
  const AliasGroup& group = aliasGroups[&font - standardFonts().data()];
  return {group.begin(), std::ranges::find(group, std::string_view())};
}

const StandardFont* standardFontOfAlias(std::string_view name) {
  for (size_t group = 0; group < std::size(aliasGroups) && !name.empty(); ++group)
    if (std::ranges::count(aliasGroups[group], name)) return &standardFonts()[group];
  return nullptr;
}

const StandardFont* symbolFontOfAlias(std::string_view name) {
  const StandardFont* standard = standardFontOfAlias(PDFontNameStripStyleSuffix(name).name);
  return standard && !standard->isLatin() ? standard : nullptr;
}

gv::FontRef PDFontFindStandardAlias(PDFont font, std::string_view name) {
  const StandardFont* standard = standardFontOfAlias(name);
  if (!standard || (font->subtype != atoms::Type1 && font->subtype != atoms::TrueType)) return {};
  return PDFontFindInAliasGroup(font, name, *standard);
}

gv::FontRef PDFindInstalledFontForPDFont(PDFont font, std::string_view name) {
  if (font->isType0() && (font->glyphFont().subtype != atoms::CIDFontType2 || !PDFontIsIdentityCIDFont(font)))
    return {};
  const bool wantsType1 = font->subtype == atoms::Type1 || font->subtype == atoms::MMType1;
  gv::FontRef found = PDFontCacheFindFont(name, wantsType1 ? gv::technologyType1 : gv::technologyTrueType);
  if (!found) found = PDFontCacheFindFontAnyKind(name);
  if (!found || found->GetFontTechnology() != gv::technologyTrueType) return found;

  if (wantsType1 && PDFontGetEncodingNameAtom(font) != atoms::WinAnsiEncoding) return {};
  const bool knowsNoLatinCodes = found->GetWritingScript() != gv::scriptOther &&
                                 !GVFontHasCmap(*found, sfnt::windows, sfnt::windowsUnicode) &&
                                 !GVFontHasCmap(*found, sfnt::macintosh, sfnt::macRoman);
  return font->charSet == kPDStandardRomanCharSet && knowsNoLatinCodes ? gv::FontRef() : found;
}

bool PDFontHasExtraGlyphs(const gv::Font& candidate, PDFont font) {
  const BXAtom encoding = PDFontGetEncodingNameAtom(font);
  if (encoding == atoms::WinAnsiEncoding) return GVFontHasGlyphsForCodes(candidate, windowsGlyphs);
  if (encoding == atoms::MacRomanEncoding) return GVFontHasGlyphsForCodes(candidate, macintoshGlyphs);
  return GVFontHasGlyphsForCodes(candidate, windowsGlyphs) &&
         GVFontHasGlyphsForCodes(candidate, macintoshGlyphs) &&
         GVFontHasGlyphsForCodes(candidate, furtherGlyphs);
}

bool PDFontIsIdentityCIDFont(PDFont font) {
  const BXAtom cmap = PDFontGetEncodingNameAtom(font);
  if (!font->isType0() || (cmap != atoms::Identity_H && cmap != atoms::Identity_V)) return false;
  const PDFontRec& cidFont = font->glyphFont();
  return cidFont.subtype == atoms::CIDFontType0 || cidFont.cidSystemInfo == atoms::Adobe_Identity ||
         PDFontCheckEmbedded(font);
}

bool PDFontIsIdentityOrderingCID(PDFont font) {
  return PDFontIsIdentityCIDFont(font) && font->glyphFont().cidSystemInfo == atoms::Adobe_Identity &&
         PDFontGetCIDSystemSupplement(font) == 0;
}

}  // namespace tovk
