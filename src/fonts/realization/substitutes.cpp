#include "fonts/realization/substitutes.h"

#include <algorithm>
#include <cmath>

#include "document/document.h"
#include "fonts/cmaps/builder.h"
#include "fonts/codes/collections.h"
#include "fonts/codes/translation.h"
#include "fonts/font_sets.h"
#include "fonts/matching/cjk_fonts.h"
#include "fonts/matching/font_index.h"
#include "fonts/matching/font_names.h"
#include "fonts/matching/installed_fonts.h"
#include "fonts/realization/realized_font.h"
#include "fonts/records/metrics.h"
#include "fonts/records/widths.h"
#include "frame/bindings/gv.h"
#include "objects/type_tests.h"
#include "platform/fonts/mac_roman.h"
#include "support/text/unicode.h"

namespace tovk {
namespace {

constexpr uint32_t styleFlags = kPDFontSerif | kPDFontItalic | kPDFontAllCap | kPDFontSmallCap;
constexpr double regularStem = 85, boldStem = 140; /* stem widths, in thousandths of an em */

/* Gives each code of width 0 the width of another code with the same glyph name. */
void PDFontFillMissingWidths(const gv::Encoding& encoding, std::array<int16_t, 256>& widths) {
  std::map<std::string, int16_t> byName;
  for (int code = 0; code < 256; ++code)
    if (widths[code] != 0) byName.try_emplace(encoding.GetNthName(static_cast<uint8_t>(code)), widths[code]);
  byName.erase("");
  for (int code = 0; code < 256; ++code) {
    const auto found = byName.find(encoding.GetNthName(static_cast<uint8_t>(code)));
    if (widths[code] == 0 && found != byName.end()) widths[code] = found->second;
  }
}

gv::FontRef newFauxFont(PDFont font, const gv::FauxValues& faux, std::string_view name) {
  return GVFontDictNewFauxFont(fontDescOf(font), faux, PDGetGVFontSet(),
                               {.fontName = std::string(name), .writingScript = gv::scriptOther});
}

/* Returns the CJK character collection for a kana, ideograph or Hangul character; BXAtomNull for other
 * characters. */
BXAtom collectionOfCharacter(char32_t character) {
  static constexpr struct {
    char32_t first, last;
    BXAtom collection;
  } blocks[] = {{0x3040, 0x30FF, atoms::Adobe_Japan1},
                {0x3400, 0x9FFF, atoms::Adobe_GB1},
                {0xAC00, 0xD7AF, atoms::Adobe_Korea1}};
  for (const auto& block : blocks)
    if (character >= block.first && character <= block.last) return block.collection;
  return BXAtomNull;
}

/* Calls `use(cid, character)` for the two-byte codes of one range of `toUnicode`. */
template <class Use>
void forEachCharacter(const PDCodeReader& toUnicode, const CMapRange& range, Use use) {
  if (range.length != 2) return;
  const uint32_t first = range.low >> 16, last = range.high >> 16;
  /* The usual range maps to consecutive characters, and needs no look-up for each code. */
  const bool isConsecutive = range.kind == CMapKind::text && range.size == 2;
  for (uint32_t code = first; code <= last; ++code) {
    const auto cid = static_cast<uint16_t>(code);
    use(cid, isConsecutive ? range.value + (code - first) : characterOfCode(toUnicode, cid));
  }
}

/* Returns the installed font for the first CJK character of `toUnicode`; null if there is no such character
 * or no such font. */
gv::FontRef findFontForCJKCharacters(PDFont font, const PDCodeReader& toUnicode) {
  BXAtom collection = BXAtomNull;
  for (const CMapRange& range : toUnicode.cmap()->mappings) {
    /* A range that spans at least half of all codes is taken for an identity mapping. Such a range
     * includes CJK characters whether or not the font has any, so it must not select a CJK font. */
    if (collection != BXAtomNull || range.high - range.low >= UINT32_MAX / 2) continue;
    forEachCharacter(toUnicode, range, [&](uint16_t, char32_t character) {
      if (collection == BXAtomNull) collection = collectionOfCharacter(character);
    });
  }
  const char* name = PDFindCJKFallbackFont(collection, !(font->descriptorFlags & kPDFontSerif));
  return name ? findInstalledFont(name) : gv::FontRef();
}

/* Whether the standard fonts, from which faux fonts are made, could have a glyph for `character`. */
bool mayBeInStandardFonts(char32_t character) {
  static constexpr struct {
    char32_t first, last;
  } blocks[] = {{0x0020, 0x052F},  /* Latin, Greek and Cyrillic */
                {0x1E00, 0x26FF},  /* more letters, punctuation and symbols */
                {0xFB00, 0xFB06}}; /* ligatures */
  return std::ranges::any_of(blocks,
                             [&](auto block) { return character >= block.first && character <= block.last; });
}

/* Returns the widths that a Type 0 font gives to the characters of `toUnicode`. */
gv::FauxValues PDFontFillFauxValues(PDFont font, const PDCodeReader& toUnicode) {
  const PDFontCIDWidths& widths = PDFontFindOrMakeWidthsRec(font).cidFonts()[0];
  gv::FauxValues faux;
  Vector<bool> hasWidth(UINT16_MAX + 1);
  for (const CMapRange& range : toUnicode.cmap()->mappings) {
    forEachCharacter(toUnicode, range, [&](uint16_t cid, char32_t character) {
      if (!mayBeInStandardFonts(character) || hasWidth[character]) return;
      const auto width = saturate<int16_t>(std::round(PDFontCIDWidth(widths, cid)));
      hasWidth[character] = width > 0;
      if (width > 0) faux.characterWidths.emplace_back(character, width);
    });
  }
  faux.encoding = GVEncodingNewFromGlyphNames({}, false);
  return faux;
}

}  // namespace

/* Font descriptors are often incomplete or have dummy stem widths, so the result is corrected from the
 * font's name and its style bits. */
gv::FontDesc fontDescOf(PDFont font) {
  PDFontMetrics metrics = {};
  unlessDamaged([&] { metrics = PDFontFillMetrics(font); });
  const bool fellBackOnStandardFont = metrics.flags & kPDFontStandardEncoding;
  gv::FontDesc desc = {
      (fellBackOnStandardFont ? metrics.flags | font->descriptorFlags : metrics.flags) & styleFlags,
      static_cast<double>(metrics.stemV), static_cast<double>(metrics.capHeight),
      static_cast<double>(metrics.xHeight), static_cast<double>(metrics.italicAngle)};
  if (const StandardFont* standard = standardFontOfAlias(PDFontNameStripSpaces(font->name())))
    desc.flags |= standard->flags & kPDFontSerif;
  if (font->styleBits & kFontItalic) desc.flags |= kPDFontItalic;
  if (font->styleBits & kFontBold) desc.stemWidth = std::max(desc.stemWidth, boldStem);
  if (desc.stemWidth == 0) desc.stemWidth = regularStem;
  return desc;
}

gv::FontRef makeFauxFont(PDFont font, const gv::EncodingRef& encoding, std::string_view name,
                         const std::array<int16_t, 256>& widths) {
  return newFauxFont(font, {widths, encoding}, name);
}

gv::FontRef PDFontMakeFauxFont(PDFont font, const gv::EncodingRef& encoding, std::string_view name) {
  if (!encoding) return {};
  std::array<int16_t, 256> widths;
  PDFontGetWidths(font, widths.data());
  PDFontFillMissingWidths(*encoding, widths);
  return makeFauxFont(font, encoding, name, widths);
}

CMapRef charactersOfCoreFont(PDFont font) {
  using namespace std::literals;
  const StandardFont* standard = standardFontOfAlias(PDFontNameStripSpaces(programNameOf(font)));
  const PDFontRec& cidFont = font->glyphFont();
  if (!standard || !standard->isLatin() || cidFont.subtype != atoms::CIDFontType2 ||
      findCJKCollection(cidFont.cidSystemInfo) || isStream(entryOf(cidFont.fontDict, atoms::CIDToGIDMap)))
    return nullptr;

  /* The "core fonts" are Arial, Times New Roman and Courier New. From glyph ID 3 (the space) on, their
   * glyphs follow the order of the Mac Roman codes, except for the three codes skipped below. */
  constexpr uint32_t spaceGlyph = 3;
  constexpr uint8_t deleteCode = 0x7F, noBreakSpace = 0xCA, apple = 0xF0;
  CMapBuilder builder;
  CMapBuilderAddCodeSpace(builder, 0, UINT16_MAX, 2);
  uint32_t glyph = spaceGlyph;
  for (int code = ' '; code <= UINT8_MAX; ++code) {
    if (code == deleteCode || code == noBreakSpace || code == apple) continue;
    CMapBuilderAddRange(builder, glyph, glyph, 2, gv::macRomanCharacter(static_cast<uint8_t>(code)), 2,
                        CMapKind::text);
    ++glyph;
  }
  /* Next come the last glyphs of the standard Macintosh glyph order (post table, format 1), and then the
   * other letters of Central Europe. */
  for (const char16_t character :
       u"ŁłŠšŽž¦ÐðÝýÞþ−×¹²³½¼¾₣ĞğİŞşĆćČčđ"
       u"¯·ĂăĄąĎďĐĘęĚěĹĺĽľĿŀŃńŇňŐőŔŕŘřŚśŢţŤťŮůŰűŹźŻż"sv) {
    CMapBuilderAddRange(builder, glyph, glyph, 2, character, 2, CMapKind::text);
    ++glyph;
  }
  /* The Cyrillic letters are in the order of Unicode, which leaves a few codes unused. */
  static constexpr struct {
    uint32_t firstGlyph;
    char16_t first, last;
  } runs[] = {{0x22C, 0x401, 0x40C},
              {0x238, 0x40E, 0x44F},
              {0x27A, 0x451, 0x45C},
              {0x286, 0x45E, 0x45F},
              {0x28B, u'№', u'№'}};
  for (const auto& run : runs)
    CMapBuilderAddRange(builder, run.firstGlyph, run.firstGlyph + run.last - run.first, 2, run.first, 2,
                        CMapKind::text);
  return CMapBuilderFinish(builder);
}

char32_t characterOfCode(const PDCodeReader& texts, uint16_t code) {
  const char bytes[] = {static_cast<char>(code >> 8), static_cast<char>(code)};
  const String16 text = readUnicode(PDXlateWithConverter(texts, {bytes, sizeof bytes}), kBXTextUTF16BE);
  std::u16string_view units = text;
  return units.empty() ? 0 : BXUTF16Decode(units);
}

gv::FontRef makeFontForCharacters(PDFont font, const PDCodeReader& toUnicode, std::string_view name) {
  if (gv::FontRef cjk = findFontForCJKCharacters(font, toUnicode)) return cjk;
  return newFauxFont(font, PDFontFillFauxValues(font, toUnicode), name);
}

gv::FontRef GVFontMakeRenamedCopy(const gv::FontRef& font, std::string_view name) {
  return GVFontDictNewCopiedFont(font, {std::string(name)});
}

gv::FontRef makeBoldCopy(const gv::FontRef& font) {
  return GVFontDictNewCopiedFont(font, {.fontName = font->GetFontName() + ",Bold", .emboldened = true});
}

gv::FontRef GVFontMakeTaggedCopy(const gv::FontRef& font, std::string_view name, PDFont owner) {
  constexpr size_t longestName = 64;
  if (!font) return {};
  const std::string own = font->GetFontName();
  const std::string_view stem = own.empty() ? name : own;
  return GVFontMakeRenamedCopy(font,
                               PDFontNameMakeDocTag(owner->doc->serial).append(stem.substr(0, longestName)));
}

float PDFontGetSyntheticSkew(PDFont font) {
  constexpr double usualAngle = -13, perDegree = 0.01898;
  const double angle = fontDescOf(font).italicAngle;
  return static_cast<float>(std::clamp((angle != 0 ? angle : usualAngle) * perDegree, -1.0, 1.0));
}

}  // namespace tovk
