/*
 * Derives the PostScript names of fonts and tells which fonts a printer's own standard fonts can
 * show. Names of page resources, downloaded fonts and Type 0 wrappers must not collide, so
 * `fitForDownload` moves download names out of the way of the other two. The two base-13 tests
 * share `isBase13Name`, applied to the document's name or to the realized font's.
 */
#include "printing/fonts/font_names.h"

#include "fonts/encodings/encoding_record.h"
#include "fonts/realization/realized_font.h"
#include "fonts/records/standard_fonts.h"
#include "objects/entry.h"
#include "objects/type_tests.h"
#include "support/strings.h"

namespace tovk {
namespace {

constexpr std::string_view identitySuffix = "-Identity-H";

/* Whether the font's Differences name glyphs outside the standard Latin character set, such as Cyrillic
 * letters. Printers may lack them in their Latin fonts. */
bool namesRareGlyphs(PDFont font) {
  // Applies only to a custom encoding whose own character set differs from the standard Latin one
  // that the font claims.
  return font->encodingIndex >= kPDFirstCustomEncoding && font->charSet == kPDStandardRomanCharSet &&
         PDFontAcquireEncodingRec(font).charSet != kPDStandardRomanCharSet;
}

/* Whether `name` is that of a standard font that can show `font` on every printer. */
bool isBase13Name(std::string_view name, PDFont font) {
  const StandardFont* standard = findStandardFont(name);
  // Of the standard fonts that are not Latin only Symbol passes, so ZapfDingbats does not.
  if (!standard || !standard->isLatin()) return standard && standard->encoding == NamedEncoding::symbol;
  return !namesRareGlyphs(font);
}

bool looksLikeResourceName(std::string_view name) {
  return name.size() >= 2 && std::string_view("NDF").find(name[0]) != name.npos && BXisdigit(name[1]);
}

}  // namespace

String fontResourceName(PDFont font, size_t component) {
  char text[16];
  if (isDict(font->fontDict))
    KelObjGetRefName(font->fontDict, text, false);
  else
    BXsnprintf(text, sizeof text, "F%u", font->tableIndex);
  String name = text;
  if (component > 0) name.append("Component").append(std::to_string(component));
  return name;
}

ResidentName residentNameOf(PDFont font) {
  const StyledName plain = PDFontNameStripStyleSuffix(withoutSubsetTag(font->name()));
  // "ABCDEF+Arial,Bold" gives "Arial" with the bold bit set.
  return {plain.name.empty() ? "Untitled" : PDFontNameEscape(plain.name), plain.style};
}

String downloadNameOf(const gv::Font& font) {
  const std::string name = font.GetFontName();
  return hasSubsetTag(name) ? String(name) : UniqueFontName(name).text();
}

String PSFontPostScriptName(PDFont font, bool fontNameOption) {
  return fontNameOption ? String(font->name()) : downloadNameOf(*font->realized->font);
}

String fitForDownload(std::string_view name) {
  while (name.ends_with(identitySuffix)) name.remove_suffix(identitySuffix.size());
  // "N12" becomes "FontN12" and an empty name "Font". Neither looks like a resource name, since
  // the second character is no digit. The suffix is stripped first, repeatedly, because the
  // wrapper's name is made by appending it.
  const String escaped = PDFontNameEscape(name);
  return escaped.empty() || looksLikeResourceName(escaped) ? "Font" + escaped : escaped;
}

String PDFontAppendIdentityHSuffix(bool cidKeyed, std::string_view name) {
  return String(name).append(cidKeyed ? identitySuffix : "");
}

bool PSIsBase13Font(PDFont font) {
  return !font->isType0() && !font->isType3() && !PDFontCheckEmbedded(font) &&
         isBase13Name(font->name(), font);
}

bool PSRealizedNameIsBase13(PDFont font) {
  // Tests the font that was actually chosen, so the result is false before realization and for
  // synthesized styles.
  const PDRealizedFont* realized = font->realized;
  return realized && !font->isType0() && realized->style == 0 &&
         !(realized->flags & (kRealizedEmbedded | kRealizedRenamed | kRealizedDefault)) &&
         isBase13Name(realized->font->GetFontName(), font);
}

}  // namespace tovk
