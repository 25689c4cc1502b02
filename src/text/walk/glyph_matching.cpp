#include "text/walk/glyph_matching.h"

#include <algorithm>

#include "fonts/encodings/differences.h"
#include "fonts/matching/installed_fonts.h"
#include "fonts/realization/realized_font.h"
#include "fonts/records/font.h"
#include "fonts/records/standard_fonts.h"
#include "objects/type_tests.h"
#include "support/text/glyph_names.h"
#include "support/text/unicode.h"
#include "text/walk/tex_glyph_names.h"

namespace tovk {
namespace {

/* What stemOf cuts off a glyph name. */
constexpr std::string_view suffixes[] = {"superior", "inferior",     "small",     "oldstyle",   "swash",
                                         "alt",      "grave",        "acute",     "circumflex", "tilde",
                                         "macron",   "breve",        "dotaccent", "dieresis",   "ring",
                                         "cedilla",  "hungarumlaut", "ogonek",    "caron",      "slash"};

/* Groups of glyphs that may stand in for each other when an encoding lacks one of them. */
constexpr std::array<std::string_view, 5> lookAlikes[] = {
    {"quotesingle", "quoteright", "quoteleft"},
    {"quotedbl", "quotedblright", "quotedblleft"},
    {"tilde", "asciitilde"},
    {"dotlessi", "i"},
    {"hungarumlaut", "dieresis"},
    {"ring", "degree", "bullet", "period", "periodcentered"},
    {"dagger", "asterisk", "daggerdbl"}};

constexpr std::string_view punctuationNames =
    " space exclam quotedbl numbersign dollar percent ampersand parenleft parenright plus comma period slash"
    " colon semicolon less equal greater question at bracketleft braceright bar bullet florin quotedblbase"
    " ellipsis perthousand quotedblleft emdash quotedblright endash trademark tilda exclamdown cent sterling"
    " currency yen brokenbar section copyright ordfeminine registered guillemotleft logicalnot degree"
    " plusminus twosuperior threesuperior paragraph periodcentered onesuperior ordmasculine onequarter"
    " guillemotright onehalf threequarters questiondown multiply hyphen divide tilde asciitilde circumflex"
    " asciicircum quoteleft underscore guilsinglleft quotesinglbase guilsinglright fraction asterisk"
    " backslash dagger braceleft bracketright daggerdbl Euro ";

/* Whether a font name marks an expert character set: it has "Exp", but not as part of "Expanded". */
bool isExpertName(std::string_view name) {
  const size_t at = name.find("Exp");
  return at != std::string_view::npos && !name.substr(at).starts_with("Expa");
}

/* Returns the encoding implied by the font's name or character set, or null. */
const GlyphNameTable* ownNamesOf(PDFont font) {
  const std::string_view name = withoutSubsetTag(font->name());
  if (const StandardFont* symbols = symbolFontOfAlias(name)) return &glyphNamesOf(symbols->encoding);
  if (isExpertName(name) && isNull(entryOf(font->fontDict, atoms::Encoding)))
    return &glyphNamesOf(NamedEncoding::expert);
  /* A standard font has its own encoding, even if a wrong descriptor calls it symbolic. */
  const bool isStandard = findStandardFont(name) && !PDFontCheckEmbedded(font);
  return isStandard || font->charSet == kPDStandardRomanCharSet ? &glyphNamesOf(NamedEncoding::standard)
                                                                : nullptr;
}

/* Whether a font with glyphs of its own has widths for all printable ASCII codes. Its unnamed codes are
 * then assumed to be ASCII. */
bool seemsToCoverASCII(PDFont font) {
  const auto entry = [&](BXAtom key) { return asInteger(entryOf(font->fontDict, key)); };
  return !PDFontHasToUnicode(font) && (font->isType3() || PDFontCheckEmbedded(font)) &&
         entry(atoms::FirstChar).value_or(255) <= ' ' && entry(atoms::LastChar).value_or(0) >= '~';
}

/* A Latin font whose dictionary names no encoding counts as one with StandardEncoding. But if it is embedded,
 * its program has an encoding of its own, which Differences may change. Returns the codes that are read with
 * it. */
std::bitset<256> codesOfProgram(PDFont font) {
  std::bitset<256> codes;
  const KelObj encoding = entryOf(font->fontDict, atoms::Encoding);
  if (font->charSet != kPDStandardRomanCharSet || isName(encoding) ||
      nameOf(encoding, atoms::BaseEncoding) != BXAtomNull)
    return codes;
  codes.set();
  for (const EncodingDifference& entry : readDifferences(entryOf(encoding, atoms::Differences)))
    codes.reset(entry.code);
  return codes;
}

std::optional<uint8_t> findName(std::string_view name, const char* const* names) {
  for (int code = 0; code < 256; ++code)
    if (names[code] && names[code] == name) return static_cast<uint8_t>(code);
  return std::nullopt;
}

std::string_view stemOf(std::string_view name) {
  for (const std::string_view suffix : suffixes)
    if (const size_t at = name.find(suffix, 1); at != std::string_view::npos) return name.substr(0, at);
  return name;
}

/* Appends the character that a glyph name stands for. Returns false for an unknown name. */
bool appendNamed(String16& text, std::string_view name) {
  const char32_t code = unicodeOfGlyphName(name);
  if (code != 0) appendUTF16(text, code);
  return code != 0;
}

/* Like appendNamed, for a name such as "uni004A0301": "uni" and four digits for each character. */
bool appendSequence(String16& text, std::string_view name) {
  constexpr std::string_view prefix = "uni";
  constexpr size_t digits = 4;
  if (!name.starts_with(prefix) || name.size() % digits != prefix.size()) return false;
  for (name.remove_prefix(prefix.size()); !name.empty(); name.remove_prefix(digits))
    if (!appendNamed(text, String(prefix).append(name.substr(0, digits)))) return false;
  return true;
}

/* Returns the characters of a ligature name such as "f_f_i"; empty if a part is unknown. */
String16 textOfParts(std::string_view name) {
  String16 text;
  while (!name.empty()) {
    const std::string_view part = name.substr(0, name.find('_'));
    if (!appendNamed(text, part) && !appendSequence(text, part)) return {};
    name.remove_prefix(std::min(part.size() + 1, name.size()));
  }
  return text;
}

}  // namespace

FontGlyphNames::FontGlyphNames(PDFont font, const PDWordFinderOptionsRec& options, bool isLegacy)
    : font_(font),
      isLegacy_(isLegacy),
      encoding_(PDFontGetEncodingRec(font)),
      ownNames_(ownNamesOf(font)),
      programCodes_(codesOfProgram(font)) {
  if (font->encodingIndex >= kPDMacRomanEncoding && font->encodingIndex <= kPDDocEncoding) {
    baseNames_ = &glyphNamesOf(static_cast<NamedEncoding>(font->encodingIndex));
  } else if (options.standardBaseEncoding) {
    baseNames_ = &glyphNamesOf(NamedEncoding::standard);
  } else if (!options.noFirstLastCharRange && seemsToCoverASCII(font)) {
    baseNames_ =
        &glyphNamesOf(font->subtype == atoms::Type1 ? NamedEncoding::macRoman : NamedEncoding::standard);
    firstBaseCode_ = ' ';
    lastBaseCode_ = '~';
    guessesASCII_ = true;
  }
}

const char* FontGlyphNames::nameOf(uint8_t code) {
  const auto isKnown = [](const char* name) {
    return name && (unicodeOfGlyphName(name) != 0 || unicodeOfTeXGlyphName(name) != 0);
  };
  if (programCodes_[code])
    if (const char* own = programNameOf(code); isKnown(own)) return own;
  if (const char* name = encoding_ ? encoding_->glyphName(code) : nullptr) return name;
  if (ownNames_ && (*ownNames_)[code]) return (*ownNames_)[code];
  const char* base = baseNameOf(code);
  if (base && !guessesASCII_) return base;
  const char* own = programNameOf(code);
  return base && !isKnown(own) ? base : own;
}

const char* FontGlyphNames::baseNameOf(uint8_t code) const {
  if (!baseNames_ || code < firstBaseCode_ || code > lastBaseCode_) return nullptr;
  return (*baseNames_)[code] ? (*baseNames_)[code] : glyphNamesOf(NamedEncoding::standard)[code];
}

const char* FontGlyphNames::programNameOf(uint8_t code) {
  const bool isTrueType = font_->subtype == atoms::TrueType;
  std::string name;
  unlessDamaged([&] {
    if (font_->isType3() || (isTrueType && isLegacy_) || !PDFontCheckEmbedded(font_)) return;
    PDRealizedFont* realized = realizedFontOf(font_);
    if (!realized || font_->has(kFontProgramFailed)) return;
    name = isTrueType ? realized->font->glyphName(realized->glyphOf({code, code}))
                      : realized->font->GetNthDefaultT1EncGlyphName(code);
    /* Names like uniF041 in symbol fonts only repeat the code. */
    if (isTrueType && name.starts_with("uni") && isPrivateUse(unicodeOfGlyphName(name))) name.clear();
  });
  return name.empty() ? nullptr : atomText(atomFromText(name)).data();
}

bool isLigatureName(const char* const* ligatures, std::string_view name) {
  constexpr size_t longestName = 5;
  for (; name.size() >= 2 && name.size() <= longestName && *ligatures; ++ligatures)
    if (*ligatures == name) return true;
  return false;
}

std::optional<uint8_t> PDWordGlyphNameToCode(std::string_view name, const char* const* names,
                                             uint8_t likelyCode) {
  if (names[likelyCode] && names[likelyCode] == name) return likelyCode;
  for (std::string_view longer; longer != name; longer = std::exchange(name, stemOf(name)))
    if (const auto code = findName(name, names)) return code;
  for (const auto& group : lookAlikes) {
    if (name.empty() || std::ranges::find(group, name) == group.end()) continue;
    for (const std::string_view other : group)
      if (const auto code = other.empty() ? std::nullopt : findName(other, names)) return code;
  }
  return std::nullopt;
}

String16 textOfGlyphName(std::string_view name, const char* const* ligatures) {
  /* The glyphs OE and oe are letters of PDFDocEncoding, so they are not spelled out here as other
   * ligatures are. The finder's CharacterTables may still expand them later. */
  const bool isLetter = name == "OE" || name == "oe";
  if (!isLetter && isLigatureName(ligatures, name)) return String16(name.begin(), name.end());
  String16 text = textOfParts(name.substr(0, name.find('.')));
  if (!text.empty() && !isPrivateUse(text[0])) return text;
  if (const char32_t symbol = unicodeOfTeXGlyphName(name)) return String16(1, static_cast<char16_t>(symbol));
  const auto code = PDWordGlyphNameToCode(name, glyphNamesOf(NamedEncoding::latin1).data(), 0);
  return code ? String16(1, *code) : text;
}

bool isPunctuationName(std::string_view name) {
  return punctuationNames.find(String(" ").append(name).append(" ")) != std::string_view::npos;
}

}  // namespace tovk
