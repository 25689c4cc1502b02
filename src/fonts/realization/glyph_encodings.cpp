#include "fonts/realization/glyph_encodings.h"

#include <algorithm>
#include <bitset>

#include "fonts/encodings/differences.h"
#include "fonts/encodings/encoding_record.h"
#include "fonts/records/font_reader.h"
#include "fonts/records/problems.h"
#include "fonts/records/standard_fonts.h"
#include "frame/bindings/gv.h"
#include "objects/type_tests.h"
#include "platform/fonts/sfnt_ids.h"
#include "support/strings.h"
#include "support/text/glyph_names.h"

namespace tovk {
namespace {

using Encodings = std::vector<gv::EncodingRef>;

/* Glyphs that the Macintosh character set has and Windows lacks. In a TrueType font, look-up by glyph name
 * and by character may give different glyphs for them. */
constexpr std::string_view specialSymbols[] = {
    "Delta",     "Euro",    "Omega",    "apple",       "approxequal", "greaterequal", "infinity", "integral",
    "lessequal", "lozenge", "notequal", "partialdiff", "pi",          "radical",      "summation"};

bool PDGlyphNameIsSpecialSymbol(std::string_view name) {
  return std::ranges::binary_search(specialSymbols, name);
}

bool isTrueType(const gv::Font& font) { return font.GetFontTechnology() == gv::technologyTrueType; }

bool isOtherTextFont(const gv::Font& realized) {
  return !realized.WasEmbedded() && realized.UsesStandardEncoding();
}

/* Whether Differences change the encoding of the font program instead of one that the dictionary names. */
bool buildsOnProgram(PDFont font) {
  return font->encodingIndex >= kPDFirstCustomEncoding &&
         PDFontAcquireEncodingRec(font).baseIndex == kPDBuiltInEncoding;
}

/* Returns the glyph names for codes that the font dictionary does not define; null if only the font
 * program has them. With `hasUsualCodes` the program is taken to have those of WinAnsiEncoding. */
const GlyphNameTable* impliedNames(PDFont font, bool hasUsualCodes) {
  if (font->charSet == kPDStandardRomanCharSet) return &glyphNamesOf(NamedEncoding::standard);
  const StandardFont* standard = PDFontCheckEmbedded(font) ? nullptr : PDBase14ResourceRow(font->name());
  if (standard) return &glyphNamesOf(standard->encoding);
  return hasUsualCodes && buildsOnProgram(font) && !namesPictorialFont(font->name())
             ? &glyphNamesOf(NamedEncoding::winAnsi)
             : nullptr;
}

gv::GlyphNames namesOfCodes(PDFont font, bool hasUsualCodes) {
  const PDFontEncodingRec& record = PDFontAcquireEncodingRec(font);
  const GlyphNameTable* implied = impliedNames(font, hasUsualCodes);
  gv::GlyphNames names;
  for (int code = 0; code < 256; ++code) {
    const char* name = record.glyphName(static_cast<uint8_t>(code));
    names[code] = viewOf(name || !implied ? name : (*implied)[code]);
  }
  return names;
}

/* Some producers name the glyphs of a text font after their codes, as in "G41" or "c65". Only the original
 * font has such names, so they are replaced by those of WinAnsiEncoding. */
void replaceNumberedNames(PDFont font, gv::GlyphNames& names) {
  if (font->charSet != kPDStandardRomanCharSet || font->encodingIndex < kPDFirstCustomEncoding) return;
  for (int code = ' '; code < 256; ++code) {
    char hexadecimal[8], decimal[8];
    BXsnprintf(hexadecimal, sizeof hexadecimal, "G%02X", code);
    BXsnprintf(decimal, sizeof decimal, "c%d", code);
    if (BXstricmp(names[code].c_str(), hexadecimal) == 0 || BXstricmp(names[code].c_str(), decimal) == 0)
      names[code] = viewOf(glyphNamesOf(NamedEncoding::winAnsi)[code]);
  }
}

/* Clears each name that Differences give to another code, if that code has a width. A substitute's glyph is
 * stretched to the width of one code, and a code outside Differences may be unused, and have any width. */
void dropRepeatedNames(PDFont font, gv::GlyphNames& names) {
  std::bitset<256> changed;
  Set<std::string_view> given;
  std::array<int16_t, 256> widths;
  PDFontGetWidths(font, widths.data());
  const KelObj encoding = entryOf(font->fontDict, atoms::Encoding);
  for (const EncodingDifference& entry : readDifferences(entryOf(encoding, atoms::Differences))) {
    changed.set(entry.code);
    if (widths[entry.code] > 0) given.insert(atomText(entry.name));
  }
  for (size_t code = 0; code < names.size(); ++code)
    if (!changed[code] && given.contains(names[code])) names[code].clear();
}

/* Returns the glyph names with which a Latin text font stands in for a missing font. A font that has no
 * encoding in the document most often has ASCII codes, so it gets WinAnsiEncoding. */
gv::GlyphNames namesForSubstitute(PDFont font) {
  gv::GlyphNames names = namesOfCodes(font, true);
  dropRepeatedNames(font, names);
  replaceNumberedNames(font, names);
  if (font->encodingIndex == kPDBuiltInEncoding)
    std::ranges::transform(glyphNamesOf(NamedEncoding::winAnsi), names.begin(),
                           [](const char* name) { return viewOf(name); });
  return names;
}

/* Returns the encoding that the font dictionary names, also as the base of Differences. */
BXAtom namedEncodingOf(PDFont font) {
  const KelObj encoding = entryOf(font->fontDict, atoms::Encoding);
  return isName(encoding) ? KelNameValue(encoding) : nameOf(encoding, atoms::BaseEncoding);
}

/* If the font dictionary names no encoding, overwrites `names` with the built-in encoding of the embedded
 * `program`, and then applies Differences. In a symbolic font, a BaseEncoding that is none of the three valid
 * names does not count. Producers write StandardEncoding there. */
void takeNamesOfProgram(PDFont font, const gv::Font& program, gv::GlyphNames& names) {
  const KelObj encoding = entryOf(font->fontDict, atoms::Encoding);
  const BXAtom base = nameOf(encoding, atoms::BaseEncoding);
  const bool isInvalidBase = font->charSet == kPDUnknownCharSet && !isName(encoding) &&
                             PDFontEncodingIndexFromName(base) == kPDBuiltInEncoding;
  if (namedEncodingOf(font) != BXAtomNull && !isInvalidBase) return;
  for (int code = 0; code < 256; ++code)
    if (std::string own = program.GetNthDefaultT1EncGlyphName(static_cast<uint8_t>(code)); !own.empty())
      names[code] = std::move(own);
  for (const EncodingDifference& entry : readDifferences(entryOf(encoding, atoms::Differences)))
    names[entry.code] = atomText(entry.name);
}

/* Adds badFontEncoding to the document's error list if the encoding has one of `specialSymbols`, and the font
 * program has two glyphs that could be meant. */
void PDFontCheckSymbolGlyphs(PDFont font, const gv::Font& realized, const gv::GlyphNames& names) {
  if (font->encodingIndex < kPDFirstCustomEncoding || font->charSet != kPDStandardRomanCharSet ||
      font->subtype != atoms::TrueType || GVFontHasCmap(realized, sfnt::windows, sfnt::windowsUnicode) ||
      !GVFontHasCmap(realized, sfnt::macintosh, sfnt::macRoman))
    return;
  const auto isAmbiguous = [&](const std::string& name) {
    return PDGlyphNameIsSpecialSymbol(name) &&
           realized.glyphOfName(name, true) != realized.glyphOfName(name, false);
  };
  if (std::ranges::any_of(names, isAmbiguous)) PDFontReportError(font, err::badFontEncoding);
}

/* Names each ZapfDingbats glyph by its Unicode character, as in "uni2701". */
gv::EncodingRef piFontEncoding(PDFont font) {
  gv::GlyphNames names = namesOfCodes(font, false);
  for (int code = 0; code < 256; ++code) {
    const uint8_t own = PDGlyphListLookup(NamedEncoding::zapfDingbats, names[code]).value_or(code);
    char name[8] = "space";
    if (const char16_t character = zapfDingbatsCharacter(own); character > ' ')
      BXsnprintf(name, sizeof name, "uni%04X", character);
    names[code] = name;
  }
  return GVEncodingNewFromGlyphNames(names, false);
}

/* Looks up the character of each code's glyph name in the (3, 0) subtable. That serves text fonts whose
 * producer has labeled the subtable as a symbol one. */
struct SymbolCharacterEncoding : gv::Encoding {
  explicit SymbolCharacterEncoding(const gv::GlyphNames& names) {
    std::ranges::transform(names, characters.begin(), unicodeOfGlyphName);
  }
  uint32_t glyph(const gv::Font& font, std::string_view text, size_t& length) const override {
    length = !text.empty();
    const char32_t character = length ? characters[static_cast<uint8_t>(text[0])] : 0;
    return character ? font.glyphOfCode(sfnt::windows, sfnt::windowsSymbol, character) : 0;
  }
  std::array<char32_t, 256> characters;
};

/* Many producers call a text font symbolic although its text has a usual encoding. The font's Unicode cmap
 * tells it from a real symbol font. */
bool isTextFontCalledSymbolic(PDFont font, const gv::Font& program) {
  const BXAtom encoding = namedEncodingOf(font);
  return (encoding == atoms::WinAnsiEncoding || encoding == atoms::MacRomanEncoding ||
          buildsOnProgram(font)) &&
         GVFontHasCmap(program, sfnt::windows, sfnt::windowsUnicode) &&
         !GVFontHasCmap(program, sfnt::windows, sfnt::windowsSymbol);
}

/* Returns the mappings to try for each code, the best first. */
Encodings trueTypeEncodings(PDFont font, const gv::Font& realized) {
  const bool isText = isTextFontCalledSymbolic(font, realized);
  const gv::GlyphNames names = namesOfCodes(font, isText || isOtherTextFont(realized));
  PDFontCheckSymbolGlyphs(font, realized, names);
  const bool standsInForSymbol = font->name() == "Symbol" && !realized.WasEmbedded();
  const gv::EncodingRef byName = GVEncodingNewFromGlyphNames(names, standsInForSymbol);
  /* A symbolic TrueType font ignores its Encoding entry. */
  const bool namesFirst =
      realized.WasEmbedded()
          ? font->charSet != kPDUnknownCharSet || isText ||
                (!(font->descriptorFlags & kPDFontSymbolic) && font->encodingIndex != kPDBuiltInEncoding)
          : font->subtype != atoms::TrueType || !realized.hasSymbolCodesOnly();

  Encodings order;
  if (namesFirst) order.push_back(byName);
  if (GVFontHasCmap(realized, sfnt::windows, sfnt::windowsSymbol))
    order.push_back(GVEncodingNewFromcmap(sfnt::windows, sfnt::windowsSymbol));
  if (GVFontHasCmap(realized, sfnt::macintosh, sfnt::macRoman) && !namesFirst)
    order.push_back(GVEncodingNewFromcmap(sfnt::macintosh, sfnt::macRoman));
  if (!namesFirst) order.push_back(byName);
  /* Stop here if `realized` is an installed font and the PDFont has an encoding. The fallbacks below would
   * find some glyph for any code, but not the glyph that the encoding names. */
  if (!realized.WasEmbedded() && font->encodingIndex != kPDBuiltInEncoding) return order;
  order.push_back(GVEncodingNewFromPreDefEncoding(gv::predefinedOwn));
  order.push_back(GVEncodingNewFromPreDefEncoding(gv::predefinedSubstitute));
  order.push_back(TAVMake<SymbolCharacterEncoding>(names));
  if (realized.cmaps().empty()) order.push_back(gv::Encoding::fromGlyphNumbers());
  return order;
}

Encodings type1Encodings(PDFont font, const gv::Font& realized) {
  gv::GlyphNames names = namesOfCodes(font, isOtherTextFont(realized));
  if (realized.WasEmbedded())
    takeNamesOfProgram(font, realized, names);
  else
    replaceNumberedNames(font, names);
  Encodings order = {GVEncodingNewFromGlyphNames(names, false)};
  if (realized.GetFontTechnology() == gv::technologyCID) order.push_back(gv::Encoding::fromGlyphNumbers());
  const bool nameMayBeWrong = realized.WasEmbedded() ? font->encodingIndex < kPDFirstCustomEncoding
                                                     : !realized.UsesStandardEncoding();
  if (nameMayBeWrong || font->encodingIndex == kPDBuiltInEncoding)
    order.push_back(GVEncodingNewFromPreDefEncoding(gv::predefinedOwn));
  return order;
}

gv::EncodingRef cmapEncoding(PDFont font, const gv::Font& realized) {
  std::string name(atomText(PDFontGetEncodingNameAtom(font)));
  /* TrueType fonts have no glyphs for vertical CIDs, so use the horizontal CMap. */
  if (isTrueType(realized) && name.ends_with("-V")) name.back() = 'H';
  return name.empty() ? gv::EncodingRef() : GVEncodingNewFromGVCMap(gv::GVFindCMap(name));
}

}  // namespace

bool namesPictorialFont(std::string_view name) {
  constexpr std::string_view parts[] = {"dings", "Ding",  "Symbol",   "Sorts",
                                        "Math",  "Extra", "Ornament", "Barcode"};
  return std::ranges::any_of(parts, [&](std::string_view part) { return name.find(part) != name.npos; });
}

bool servesAsPiFont(PDFont font, const gv::Font& realized) {
  return font->name() == "ZapfDingbats" && !realized.WasEmbedded() && realized.glyphOfName("a1") == 0;
}

gv::EncodingRef PDFontMakeGlyphNameEncoding(PDFont font) {
  return GVEncodingNewFromGlyphNames(namesForSubstitute(font), false);
}

gv::EncodingRef PDFontBuildEncoding(PDFont font, const gv::Font& realized) {
  if (font->isType0()) return cmapEncoding(font, realized);
  if (servesAsPiFont(font, realized)) return piFontEncoding(font);
  return gv::Encoding::firstOf(isTrueType(realized) ? trueTypeEncodings(font, realized)
                                                    : type1Encodings(font, realized));
}

}  // namespace tovk
