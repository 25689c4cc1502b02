#include "text/walk/font_info.h"

#include <algorithm>
#include <charconv>

#include "fonts/codes/collections.h"
#include "fonts/codes/font_cmaps.h"
#include "fonts/codes/translation.h"
#include "fonts/encodings/font_text.h"
#include "fonts/error_codes.h"
#include "fonts/records/font.h"
#include "fonts/records/problems.h"
#include "objects/type_tests.h"
#include "support/big_endian.h"
#include "support/text/glyph_names.h"
#include "support/text/unicode.h"
#include "text/finder/finder.h"

namespace tovk {
namespace {

constexpr size_t mostRecords = 256;
constexpr size_t mostCharactersOfCode = 256;

String16 textIn(const CMapRef& cmap, uint32_t code, size_t length) {
  const String bytes = PDXlateWithConverter(cmap, codeBytes(code, length));
  String16 text;
  for (size_t at = 0; at + 1 < bytes.size(); at += 2)
    text += static_cast<char16_t>(static_cast<uint8_t>(bytes[at]) << 8 | static_cast<uint8_t>(bytes[at + 1]));
  return text;
}

/* Returns the substitute for a code without a Unicode value: a one-byte code itself, a private-use
 * character for 0 and for two-byte codes, and a space for longer codes. */
char32_t standInFor(const ShownCode& shown) {
  constexpr char32_t lastPlane = 0x100000;
  if (shown.length > 2) return ' ';
  return shown.length == 1 && shown.code != 0 ? shown.code : lastPlane + shown.code;
}

/* A character that stands for itself gets its own classes, so that it forms words. */
uint32_t classesOfStandIn(char32_t code, const CharacterTables& tables) {
  const bool isPrintable = (code >= ' ' && code <= '~') || (code >= 0xA0 && code <= 0xFF);
  return isPrintable ? tables.classOf(code) : uint32_t{kCharUnlisted};
}

/* Returns the code points of `text`, with compatibility forms and ligatures replaced by plain characters.
 * The result is never empty. */
Vector<char32_t> normalized(std::u16string_view text, const CharacterTables& tables) {
  String16 units(text);
  for (char16_t& unit : units) BXUnicodeNormalizeChar(unit, &unit);
  if (units.size() == 1 && tables.classOf(units[0]) & kCharPresentationForm) {
    if (const char16_t* parts = BXUnicodeDecompose(units[0]))
      for (units.clear(); *parts; ++parts) units += swapUnit(*parts);
  }
  Vector<char32_t> codes;
  for (text = units; !text.empty();) tables.appendExpansion(codes, takeCodePoint(text));
  if (codes.empty()) codes.push_back(' ');
  codes.resize(std::min(codes.size(), mostCharactersOfCode));
  return codes;
}

}  // namespace

PDWordFontInfo::PDWordFontInfo(const PDWordFinderRec& finder, PDFont font)
    : finder_(finder),
      font_(font),
      hasToUnicode_(PDFontHasToUnicode(font)),
      splitFont_(font->isType3() ? PDFontGetFontDescriptor(font) : kelNullObj) {
  if (!font->isType0()) names_.emplace(font, finder.options, finder.usesLegacyEngine());
  const BXErrorCode fault =
      unlessDamaged([&] { textCMap_ = PDCMapFromKelObj(entryOf(font->fontDict, atoms::ToUnicode)); });
  if (fault == err::noCMap) reportMissingCMap(font);
  readExtent();
}

bool PDWordFontInfo::isOfSameFont(const PDWordFontInfo& other) const {
  return this == &other || (!isNull(splitFont_) && KelObjEqual(splitFont_, other.splitFont_));
}

/* Sets ascent and descent from the font's bounding box. In many fonts a few tall glyphs make that box
 * several lines high, and some programs write one of a fraction of the real size, so an implausible height is
 * replaced by defaults. The large signs of TeX's formulas hang below their baseline.
 *
 * The legacy engine accepts smaller boxes and knows no hanging signs, since clients have stored the word
 * numbers that follow from that. */
void PDWordFontInfo::readExtent() {
  const FloatRect box = PDFontGetFloatBBox(font_);
  const bool vertical = font_->wMode != 0;
  ascent = vertical ? std::max(box.x0, box.x1) : std::max(box.y0, box.y1);
  descent = vertical ? std::min(box.x0, box.x1) : std::min(box.y0, box.y1);

  /* If the widest glyph is far from one unit of text space, its width is a better estimate of the em. */
  if (font_->isType3()) {
    const float widest = std::ranges::max(PDFontGetFixedWidths(font_));
    if (widest > 4 || (widest > 0 && widest < 0.1f)) em = widest;
  }
  const bool isLegacy = finder_.usesLegacyEngine();
  const float height = ascent - descent, least = isLegacy ? em / 4 : em / 2;
  if (height > least && height <= 2 * em) {
    if (!isLegacy && !vertical && !font_->isType3()) coverStatedExtent();
    return;
  }
  const bool hangs = !isLegacy && !vertical && height > 2 * em && ascent < -descent / 2;
  ascent = vertical ? em / 2 : hangs ? em / 4 : em;
  descent = vertical ? -em / 2 : hangs ? -em : -em / 4;
}

/* Some programs write the box of a few letters as that of the font, so that taller letters would stick out of
 * their quads. The font's Ascent and Descent are then nearer, as far as they are plausible. */
void PDWordFontInfo::coverStatedExtent() {
  const KelObj descriptor = PDFontGetFontDescriptor(font_);
  const auto stated = [&](BXAtom key) {
    return static_cast<float>(asNumber(entryOf(descriptor, key)).value_or(0) / 1000);
  };
  ascent = std::max(ascent, std::min(stated(atoms::Ascent), em));
  descent = std::min(descent, std::max(stated(atoms::Descent), -em / 4));
}

PDWordFontInfo::Meaning& PDWordFontInfo::slotOfLongCode(const ShownCode& shown) {
  if (shown.length > 2) return longer_[uint64_t{shown.length} << 32 | shown.code];
  if (twoBytes_.empty()) twoBytes_.resize(256);
  Vector<Meaning>& page = twoBytes_[shown.code >> 8 & 0xFF];
  if (page.empty()) page.resize(256);
  return page[shown.code & 0xFF];
}

PDWordFontInfo::Meaning PDWordFontInfo::PDWordCodeToUnicode(const ShownCode& shown) {
  if (readsByName() && finder_.usesLegacyEngine()) classifyByName(static_cast<uint8_t>(shown.code));
  String16 text = textByToUnicode(shown);
  if (text.empty()) text = names_ ? textByName(static_cast<uint8_t>(shown.code)) : textByCollection(shown);
  if (text.empty()) {
    const char32_t code = standInFor(formerCode(shown));
    return {{code, classesOfStandIn(code, finder_.characters)}, 0, kWithoutText, 1};
  }

  const Vector<char32_t> codes = normalized(text, finder_.characters);
  const bool isExpanded = codes.size() > 1;
  const auto classified = [&](char32_t code) {
    return Character{code, finder_.characters.classOf(code) | (isExpanded ? uint32_t{kCharLigature} : 0)};
  };
  const Meaning meaning = {classified(codes[0]), static_cast<uint32_t>(others_.size()),
                           static_cast<uint16_t>(isExpanded ? uint32_t{kExpanded} : 0),
                           static_cast<uint16_t>(codes.size())};
  for (const char32_t code : std::span(codes).subspan(1)) others_.push_back(classified(code));
  return meaning;
}

/* Some programs encode the bitmap fonts of TeX anew, and name each glyph after the code that it had. */
ShownCode PDWordFontInfo::formerCode(ShownCode shown) {
  if (!font_->isType3() || finder_.usesLegacyEngine()) return shown;
  const char* name = names_->nameOf(static_cast<uint8_t>(shown.code));
  const std::string_view digits = name ? name : "";
  uint8_t code = 0;
  const auto [end, error] = std::from_chars(digits.begin(), digits.end(), code);
  if (error == std::errc() && end == digits.end() && code > ' ' && code <= '~') shown.code = code;
  return shown;
}

String16 PDWordFontInfo::textByToUnicode(const ShownCode& shown) const {
  constexpr char16_t firstSpecial = 0xFFF0;
  if (!textCMap_) return {};
  String16 text = textIn(textCMap_, shown.code, shown.length);
  /* For a simple font (`names_` is set), retry with a code length of 2, if the CMap knows such a code: many
   * producers write two-byte codes in the ToUnicode CMap of such a font. */
  if (text.empty() && names_ && isStream(entryOf(font_->fontDict, atoms::ToUnicode)) &&
      PDCodeReader(textCMap_).length(codeBytes(shown.code, 2)) == 2)
    text = textIn(textCMap_, shown.code, 2);
  if (names_ && text.size() == 1 && text[0] >= firstSpecial) text.clear();
  return text;
}

const CMapRef& PDWordFontInfo::PDWordFontInfoCollectionCMap() {
  if (!collectionCMap_) {
    collectionCMap_ = unicodeOfCIDs(font_);
    if (!*collectionCMap_ && findCJKCollection(font_->glyphFont().cidSystemInfo)) reportMissingCMap(font_);
  }
  return *collectionCMap_;
}

String16 PDWordFontInfo::textByCollection(const ShownCode& shown) {
  const CMapRef& cmap = PDWordFontInfoCollectionCMap();
  return cmap ? textIn(cmap, shown.cid, 2) : String16();
}

String16 PDWordFontInfo::textByName(uint8_t code) {
  constexpr char16_t noBreakSpace = 0xA0; /* also its code in WinAnsiEncoding, where its glyph is "space" */
  const char* name = names_->nameOf(code);
  if (!name) return {};
  /* The legacy engine still takes TeX's stroke through the Polish l for a space, since clients have stored
   * the word numbers that follow from that. */
  if (finder_.usesLegacyEngine() && name == std::string_view("suppress")) return {};
  if (code == noBreakSpace && name == std::string_view("space")) return String16(1, noBreakSpace);
  if (names_->isDingbats())
    if (const auto dingbat = PDGlyphListLookup(NamedEncoding::zapfDingbats, name))
      return String16(1, zapfDingbatsCharacter(*dingbat));
  const String16 text = textOfGlyphName(name, finder_.ligatureNames);
  const char* baseName = text.empty() && font_->isType3() ? names_->baseNameOf(code) : nullptr;
  return baseName ? textOfGlyphName(baseName, finder_.ligatureNames) : text;
}

void PDWordFontInfo::classifyByName(uint8_t code) {
  const char* name = names_->nameOf(code);
  spaceCodes_[code] = code == ' ' || (name && name == std::string_view("space"));
  punctuation_[code] = name && isPunctuationName(name);
}

std::optional<uint8_t> PDWordFontInfo::PDWordFontInfoOutputCode(const PDTextRunChar& character) {
  const auto lookUp = [&](OutputCodes& table, uint8_t code, auto nameOf) {
    if (!table[code]) {
      const char* name = nameOf();
      table[code] = name ? PDWordGlyphNameToCode(name, finder_.outputEncoding, code) : std::nullopt;
    }
    return *table[code];
  };
  if (readsByName() && !character.has(kExpanded | kRightToLeft)) {
    const auto code = static_cast<uint8_t>(character.sourceCode);
    if (const auto found = lookUp(outputCodes_, code, [&] { return names_->nameOf(code); })) return found;
  }
  if (character.code > 0xFF) return clientCodeOf(character.code);
  const auto code = static_cast<uint8_t>(character.code);
  return lookUp(unicodeOutputCodes_, code, [&] { return glyphNamesOf(NamedEncoding::latin1)[code]; });
}

/* Returns the code that a character beyond Latin-1, such as a dash, has in a client's encoding. */
std::optional<uint8_t> PDWordFontInfo::clientCodeOf(char32_t character) {
  if (finder_.outputMode != OutputMode::clientEncoding) return std::nullopt;
  if (clientCodes_.empty()) {
    for (const char* const* names : {finder_.outputEncoding, glyphNamesOf(NamedEncoding::pdfDoc).data()}) {
      for (int code = 0; code < 256; ++code) {
        const char32_t named = names[code] ? unicodeOfGlyphName(names[code]) : 0;
        if (named > 0xFF)
          clientCodes_.try_emplace(
              named, PDWordGlyphNameToCode(names[code], finder_.outputEncoding, static_cast<uint8_t>(code)));
      }
    }
  }
  const auto found = clientCodes_.find(character);
  return found == clientCodes_.end() ? std::nullopt : found->second;
}

PDWordFontInfo& FontInfoCache::PDWordFontInfoGet(const PDWordFinderRec& finder, PDFont font) {
  auto found = records_.find(font);
  if (found == records_.end())
    found = records_.emplace(font, std::make_unique<PDWordFontInfo>(finder, font)).first;
  found->second->lastUse = ++useCounter_;
  return *found->second;
}

void FontInfoCache::PDWordFontInfoTrim() {
  if (records_.size() <= mostRecords) return;
  Vector<uint64_t> uses;
  for (const auto& record : records_) uses.push_back(record.second->lastUse);
  const auto oldestKept = uses.end() - mostRecords;
  std::nth_element(uses.begin(), oldestKept, uses.end());
  std::erase_if(records_, [&](const auto& record) { return record.second->lastUse < *oldestKept; });
}

}  // namespace tovk
