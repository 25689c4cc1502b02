/* Chooses the font that draws a PDFont: the steps in `searchSteps` are tried in order until one succeeds. */
#include "document/preferences.h"
#include "fonts/encodings/encoding_record.h"
#include "fonts/font_sets.h"
#include "fonts/matching/font_index.h"
#include "fonts/matching/installed_fonts.h"
#include "fonts/realization/cid_substitute.h"
#include "fonts/realization/embedded_font.h"
#include "fonts/realization/glyph_encodings.h"
#include "fonts/realization/substitutes.h"
#include "fonts/records/problems.h"
#include "frame/bindings/gv.h"
#include "support/strings.h"

namespace tovk {
namespace {

constexpr uint8_t hostBullet = 0x95;

struct Search {
  PDFont font;
  PDRealizedFont& result;
  String name; /* the name to look for, without spaces */
  bool useAliases, useLocalFonts;
};

/* Makes `found` the result of the search, simulating the FontStyle bits in `style`. Returns false if
 * `found` is null. */
bool takeInstalled(Search& search, gv::FontRef found, uint8_t style = 0) {
  PDRealizedFont& result = search.result;
  if (found && search.font->isType0()) {
    found = GVFontMakeTaggedCopy(found, search.name, search.font);
    result.flags |= kRealizedTaggedCopy | kRealizedByCID;
  }
  if (found && style & kFontBold) {
    found = makeBoldCopy(found);
    result.name = search.name;
    result.flags |= kRealizedRenamed;
  }
  if (!found) return false;
  if (style & kFontItalic) result.skew = PDFontGetSyntheticSkew(search.font);
  result.style = style;
  result.font = found;
  return true;
}

bool embeddedProgram(Search& search) {
  if (!PDFontCheckEmbedded(search.font) || !realizeEmbeddedProgram(search.result)) return false;
  if (search.font->isType0()) search.result.flags |= kRealizedByCID;
  return true;
}

bool standardAlias(Search& search) {
  const gv::FontRef found =
      search.useAliases ? PDFontFindStandardAlias(search.font, search.name) : gv::FontRef();
  if (!found) return false;
  if (const std::string name = found->GetFontName(); std::string_view(name) != search.name)
    search.result.name = name;
  return takeInstalled(search, found);
}

bool styledSymbolFont(Search& search) {
  const StyledName plain = PDFontNameStripStyleSuffix(search.name);
  if (!plain.style || search.font->isType0() || (plain.name != "Symbol" && plain.name != "ZapfDingbats"))
    return false;
  return takeInstalled(search, findInstalledFont(plain.name, gv::technologyType1), plain.style);
}

bool installedFont(Search& search) {
  if (!search.useLocalFonts) return false;
  if (takeInstalled(search, PDFindInstalledFontForPDFont(search.font, search.name))) return true;
  const StyledName plain = PDFontNameStripStyleSuffix(search.name);
  return plain.style &&
         takeInstalled(search, PDFindInstalledFontForPDFont(search.font, plain.name), plain.style);
}

bool multipleMasterInstance(Search& search) {
  if (!search.useLocalFonts || search.font->isType0()) return false;
  const MMInstance instance = GVFindFontWithMMInstance(PDGetGVFontSet(), search.name);
  if (!instance.font) return false;
  const gv::FontRef designed =
      instance.designVector.empty() ? instance.font : instance.font->withDesign(instance.designVector);
  search.result.font = GVFontMakeRenamedCopy(designed, search.result.reserveName(search.name));
  if (!search.result.font) return false;
  search.result.designVector = instance.designVector;
  search.result.flags |= kRealizedInstance;
  return true;
}

bool installedIdentityFont(Search& search) {
  return PDFontIsIdentityOrderingCID(search.font) &&
         takeInstalled(search, PDFontCacheFindFontAnyKind(search.name));
}

bool fontOfAnotherDocument(Search& search) {
  const CGVFontSet embedded = PDGetGVEmbeddedFontSet();
  search.result.font = embedded ? embedded->find(search.name, {}) : gv::FontRef();
  if (search.result.font && search.font->isType0()) search.result.flags |= kRealizedByCID;
  return static_cast<bool>(search.result.font);
}

/* Returns the name for a faux font (a substitute scaled to the PDFont's widths). Underscores and digits
 * are replaced so that the name does not look like that of a multiple-master instance. If installed fonts
 * are not to be used, "$" is appended so that the name differs from theirs. */
String fauxFontName(const Search& search) {
  String name(search.font->name());
  if (name.find('_') != name.npos)
    for (char& c : name) c = c == '_' ? '.' : BXisdigit(c) ? static_cast<char>(c - '0' + 'A') : c;
  std::erase(name, ' ');
  return PDFontNameEscape(search.useLocalFonts ? name : name + '$');
}

/* Whether `faux` has most of the glyphs that the font dictionary names. If it names none, the name of the
 * font decides. */
bool hasMostNamedGlyphs(const gv::Font& faux, PDFont font) {
  const PDFontEncodingRec& encoding = PDFontAcquireEncodingRec(font);
  int named = 0, found = 0;
  for (int code = 0; code < 256; ++code) {
    const std::string_view name = viewOf(encoding.glyphName(static_cast<uint8_t>(code)));
    if (name.empty() || name == ".notdef") continue;
    ++named;
    found += faux.glyphOfName(name) != 0;
  }
  return named ? 2 * found > named : !namesPictorialFont(font->name());
}

/* Substitutes a faux font (see fauxFontName) for a Latin text font. Some producers wrongly flag text fonts
 * as symbolic. So a symbolic font is also replaced, provided that the faux font has most of the glyphs
 * that the encoding names. Without an encoding, the name of the font decides. */
bool fauxFont(Search& search) {
  PDFont font = search.font;
  if (font->encodingIndex == kPDBuiltInEncoding && namesPictorialFont(font->name())) return false;
  const gv::EncodingRef encoding = PDFontMakeGlyphNameEncoding(font);
  const gv::FontRef faux = PDFontMakeFauxFont(font, encoding, fauxFontName(search));
  if (!faux || (font->charSet != kPDStandardRomanCharSet && !hasMostNamedGlyphs(*faux, font))) return false;
  search.result.font = faux;
  search.result.flags |= kRealizedRenamed;
  return true;
}

/* Makes a substitute that imitates the font. */
bool PDFontMakeSyntheticFont(Search& search) {
  return search.font->isType0() ? PDFontMakeCIDSubstitute(search.result, !search.useLocalFonts)
                                : fauxFont(search);
}

/* Returns a reader from CIDs to Unicode for a missing font whose CIDs are glyph IDs; nullopt if no mapping
 * is known. */
std::optional<PDCodeReader> charactersOfGlyphs(PDFont font) {
  std::optional<PDCodeReader> characters;
  if (PDFontHasToUnicode(font) && PDFontAcquireEncodingRec(font).reader.isIdentity())
    unlessDamaged([&] { characters = PDFontAcquireToUnicodeRec(font).reader; });
  if (characters) return characters;
  if (const CMapRef glyphs = charactersOfCoreFont(font)) characters = glyphs;
  return characters;
}

bool substituteByCharacters(Search& search) {
  std::optional<PDCodeReader> characters =
      search.font->isType0() ? charactersOfGlyphs(search.font) : std::nullopt;
  if (!characters) return false;
  search.result.font = makeFontForCharacters(search.font, *characters, fauxFontName(search));
  if (!search.result.font) return false;
  search.result.characters = std::move(characters);
  search.result.flags |= kRealizedRenamed;
  return true;
}

constexpr bool (*searchSteps[])(Search&) = {
    embeddedProgram,       standardAlias,           styledSymbolFont,
    installedFont,         multipleMasterInstance,  installedIdentityFont,
    fontOfAnotherDocument, PDFontMakeSyntheticFont, substituteByCharacters};

/* The last resort: uses the default text font. Unless the PDFont is a Latin text font, every code shows as
 * a bullet. */
void takeDefaultFont(PDRealizedFont& result) {
  PDFont font = result.pdFont;
  PDFontMarkSubstitutionFailed(font, hostBullet);
  result.font = PDGetDefaultTextFont();
  require(static_cast<bool>(result.font), err::noSubstituteFont);
  result.flags |= kRealizedDefault;
  if (font->has(kFontSubstitutionFailed))
    result.setEncoding(GVEncodingNewFromPreDefEncoding(gv::predefinedSubstitute));
}

bool runSearch(PDRealizedFont& result) {
  PDFont font = result.pdFont;
  const bool avoidsOwnFont = PDFontEmbeddedFlagIsSet(font) && font->charSet == kPDStandardRomanCharSet;
  Search search = {font, result, PDFontNameStripSpaces(programNameOf(font)), !avoidsOwnFont,
                   !avoidsOwnFont && preferences().useLocalFonts};
  for (const auto step : searchSteps)
    if (step(search)) return true;
  return false;
}

PDRealizedFont& PDFontCreateRealizedFont(PDFont font) {
  auto result = std::make_unique<PDRealizedFont>(font);
  PDFontSetRealizedFontName(font, {});
  PDFontClearSubstitutionFailed(font);
  const bool found = runSearch(*result) || (PDFontListRefresh() && runSearch(*result));
  if (!found) takeDefaultFont(*result);
  if (font->encodingIndex != kPDBuiltInEncoding) result->flags |= kRealizedHasEncoding;
  if (PDFontHasEmbeddedCMap(font)) result->flags |= kRealizedEmbeddedCMap;
  if (found && servesAsPiFont(font, *result->font)) result->flags |= kRealizedPiFont;
  font->realizedKind = result->style;
  font->set(kFontFauxed, result->has(kRealizedRenamed));
  font->set(kFontDefaultSubstitute, !found);
  return PDRealizedFontRegister(std::move(result));
}

/* Whether a substitute is in use, but the embedded program should now be tried. That happens when the
 * program was ignored earlier, for example because its data had not arrived. */
bool programHasBecomeUsable(PDFont font) {
  constexpr uint32_t settled = kFontProgramFailed | kFontProgramIgnored | kFontProgramRead;
  return font->has(kFontFauxed) && !(font->flags & settled) && PDFontCheckEmbedded(font);
}

}  // namespace

std::string_view programNameOf(PDFont font) {
  const std::string_view tagged = PDFontDictFindSubsetTag(font->fontDict);
  return tagged.empty() ? font->glyphFont().name() : tagged;
}

PDRealizedFont* realizedFontOf(PDFont font) {
  if (font->realized && programHasBecomeUsable(font)) PDFontUnrealize(font);
  if (font->realized || font->isType3()) return font->realized;
  forgetWhetherEmbedded(font);
  font->realized = &PDFontCreateRealizedFont(font);
  return font->realized;
}

int32_t PDFontRealize(PDFont font) {
  return edge([&] {
    const PDRealizedFont* realized = realizedFontOf(&checked(font));
    return realized ? realized->handle : noRealizedFont;
  });
}

}  // namespace tovk
