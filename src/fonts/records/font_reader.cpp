/*
 * Fills a font record from its dictionary, or from a name alone. The steps of readFontDict build
 * on each other: the name and the descriptor's flags come first, the character set is derived from
 * them, the encoding index from the character set, and the white-space flags from both. A Type 0
 * font also takes values from its descendants, so these must have been read before it. Defects
 * that still leave a usable font are reported and replaced by defaults, while a font that cannot
 * be identified raises badFont.
 */
#include "fonts/records/font_reader.h"

#include "fonts/encodings/encoding_record.h"
#include "fonts/matching/installed_fonts.h"
#include "fonts/records/doc_resources.h"
#include "fonts/records/problems.h"
#include "fonts/records/program.h"
#include "objects/names.h"
#include "objects/type_tests.h"
#include "support/geometry/fixed.h"
#include "support/strings.h"
#include "support/thread_block.h"

namespace tovk {
namespace {

constexpr size_t longestName = 127;
constexpr size_t longestCollectionName = 63;
// In the order left, top, right, bottom: 0, 1.5, 1 and -0.5 times the font size.
constexpr BXFixedRect defaultBBox = {0, fixedOne * 3 / 2, fixedOne, -fixedOne / 2};

// A multiple master name that ends in a digit gets a closing underscore, so "Abc_400_600" is
// stored as "Abc_400_600_". Code that compares baseFont with the dictionary's name must allow for
// this.
void PDFontSetBaseFontFromName(PDFontRec& font, std::string_view name) {
  const bool endsInCoordinate = font.subtype == atoms::MMType1 && !name.empty() && BXisdigit(name.back());
  font.baseFont = name;
  if (endsInCoordinate) font.baseFont += '_';
}

// Joins Registry and Ordering with a hyphen: "Abc" and "Japan1" give "Abc-Japan1". A Type 0 font
// copies the result of its descendant if it has exactly one; with several it gets Unknown, as do
// simple fonts.
BXAtom PDFontReadCIDSystemInfo(PDFontRec& font) {
  if (font.descendants.size() == 1) return font.descendants[0]->cidSystemInfo;
  if (!font.isCIDFont()) return atoms::Unknown;
  const KelObj info = entryOf(font.fontDict, atoms::CIDSystemInfo);
  const KelObj registry = entryOf(info, atoms::Registry), ordering = entryOf(info, atoms::Ordering);
  if (!isString(registry) || !isString(ordering)) {
    PDFontReportError(&font, err::badFont);
    return atoms::Unknown;
  }
  String name(stringBytes(registry));
  // Without a NUL, find returns npos, and the minimum leaves the name at its full length.
  name.resize(std::min(name.size(), name.find('\0'))); /* some producers pad the Registry with NUL bytes */
  name += '-';
  name += stringBytes(ordering);
  return atomFromText(std::string_view(name).substr(0, longestCollectionName));
}

int16_t PDFontReadWMode(PDFontRec& font) {
  const KelObj encoding = entryOf(font.fontDict, atoms::Encoding);
  // Predefined CMap names show the mode by their last letter: Identity-V gives 1 and Identity-H
  // gives 0.
  if (isName(encoding)) return atomText(KelNameValue(encoding)).ends_with('V');
  if (!isStream(encoding)) return 0;
  if (const auto mode = asInteger(entryOf(encoding, atoms::WMode))) return *mode == 1;
  bool vertical = false; /* some producers state the mode only inside the CMap */
  // A damaged CMap leaves the font horizontal instead of making the whole font fail.
  unlessDamaged([&] { vertical = PDFontAcquireEncodingRec(&font).reader.cmap()->vertical; });
  return vertical;
}

// Needs descriptorFlags to be set already. With a descriptor, the Nonsymbolic bit alone decides,
// even if Symbolic is set too; having neither is reported. Without one, a font counts as Roman
// unless its name is an alias of a symbol font or it has CharProcs.
int32_t PDFontReadCharSet(PDFontRec& font) {
  if (font.isType0() || font.isCIDFont()) return kPDUnknownCharSet;
  if (nameOf(font.fontDict, atoms::Encoding) == atoms::MacExpertEncoding) return kPDExpertCharSet;
  if (isDict(PDFontGetFontDescriptor(&font))) {
    if (font.descriptorFlags & kPDFontNonsymbolic) return kPDStandardRomanCharSet;
    if (!(font.descriptorFlags & kPDFontSymbolic)) PDFontReportError(&font, err::badFontFlags);
    return kPDUnknownCharSet;
  }
  const bool symbolic = symbolFontOfAlias(font.name()) || KelDictKnown(font.fontDict, atoms::CharProcs);
  return symbolic ? kPDUnknownCharSet : kPDStandardRomanCharSet;
}

/* Returns the index of a custom encoding. Fonts that refer to one indirect object get the same index. */
int32_t newEncodingIndex(PDDoc doc, KelObj encoding) {
  DocResourcesRec& resources = resourcesOf(doc);
  // A direct object cannot be shared between fonts, so it gets a new index at each call.
  if (!encoding.indirect) return resources.nextEncodingIndex++;
  const auto [entry, isNew] = resources.encodingObjects.try_emplace(KelObjIdentity(encoding));
  if (isNew) entry->second = resources.nextEncodingIndex++;
  return entry->second;
}

bool isCMapStream(KelObj stream) {
  const KelObj info = entryOf(stream, atoms::CIDSystemInfo);
  return nameOf(stream, atoms::Type) == atoms::CMap && (isDict(info) || isArray(info));
}

// Chooses between a predefined index, which fonts share, and a custom one. For a dictionary,
// charSet must be set already because it decides the default base.
int32_t PDDocRegisterFontEncoding(PDFontRec& font, KelObj encoding) {
  if (isName(encoding)) {
    const int32_t index = PDFontEncodingIndexFromName(KelNameValue(encoding));
    // In a Type 0 font, a name outside the three known encodings is that of a CMap, such as
    // Identity-H, and needs an index of its own.
    return font.isType0() && index == kPDBuiltInEncoding ? newEncodingIndex(font.doc, encoding) : index;
  }
  if (isStream(encoding))
    return isCMapStream(encoding) ? newEncodingIndex(font.doc, encoding) : kPDBuiltInEncoding;
  if (!isDict(encoding)) return kPDBuiltInEncoding;
  const int32_t base = baseEncodingIndex(encoding, font.charSet);
  const KelObj differences = entryOf(encoding, atoms::Differences);
  // A dictionary that only names its base is the same as that name: WinAnsiEncoding alone gives
  // kPDWinAnsiEncoding, but with Differences a custom index.
  if (nameOf(encoding, atoms::BaseEncoding) != BXAtomNull && !isArray(differences)) return base;
  const bool namesGlyphs = base != kPDBuiltInEncoding || lengthOf(differences) > 0;
  return namesGlyphs ? newEncodingIndex(font.doc, encoding) : kPDBuiltInEncoding;
}

uint8_t readStyleBits(const PDFontRec& font) {
  const auto nameHas = [&](std::string_view word) {
    // The search starts at the second character, so that a family name such as "Bodoni" or
    // "Boldoni" is not taken for a style: "Boldoni" is not bold, "Abc-Bold" is.
    return font.name().find(word, 1) != std::string_view::npos;
  };
  const bool bold = nameHas("Bold") || font.descriptorFlags & kPDFontForceBold;
  const bool italic = nameHas("Italic") || nameHas("Oblique") || font.descriptorFlags & kPDFontItalic;
  return (bold ? kFontBold : 0) | (italic ? kFontItalic : 0);
}

void readBoxOrDefault(PDFontRec& font) {
  // Set before reading, so that a Type 3 font whose box cannot be read shows it as unknown and not
  // as the one from an earlier read.
  font.fontBBox.left = unsetBBoxMarker;
  if (PDFontReadBBox(font) || font.isType3()) return;
  font.fontBBox = defaultBBox;
  if (!font.baseFont.empty()) PDFontReportError(&font, err::badFontBBox);
}

void PDFontReadBaseName(PDFontRec& font) {
  const auto isText = [](KelObj name) { return isName(name) || isString(name); };
  KelObj name = entryOf(font.fontDict, font.isType3() ? atoms::Name : atoms::BaseFont);
  if (!isText(name) && font.isType3()) {
    // The counter belongs to the thread, so unnamed fonts of different documents get different
    // names too.
    font.baseFont = "T3Font_" + toString(block().pdFonts->unnamedType3Fonts++);
    return;
  }
  if (!isText(name)) name = entryOf(PDFontGetFontDescriptor(&font), atoms::FontName);
  /* An embedded font can be drawn without a name. */
  require(isText(name) || isStream(fontProgramStream(&font)), err::badFont);
  const std::string_view text = isName(name) ? KelNameGetString(name) : stringBytes(name);
  // A longer name is accepted only with an embedded program, and is then cut to 127 bytes below.
  require(text.size() <= longestName || isStream(fontProgramStream(&font)), err::badFont);
  PDFontSetBaseFontFromName(font, text.substr(0, longestName));
}

void PDFontResolveEncodingIndex(PDFontRec& font) {
  font.encodingIndex = kPDBuiltInEncoding;
  if (font.isCIDFont()) return;
  font.encodingIndex = PDDocRegisterFontEncoding(font, entryOf(font.fontDict, atoms::Encoding));
  // A Roman font that states no usable encoding is read with the standard one. Symbolic fonts keep
  // the encoding built into their program.
  if (font.encodingIndex == kPDBuiltInEncoding && font.charSet == kPDStandardRomanCharSet)
    font.encodingIndex = kPDStandardEncoding;
}

// kFontGapsAreFinal is among them so that a new read also discards the result of the earlier
// comparison.
constexpr uint32_t codeGaps = kFontLacksReturn | kFontLacksLineFeed | kFontLacksSpace | kFontLacksTab |
                              kFontLacksNull | kFontGapsAreFinal;

/* Returns the kFontLacks flags of the white-space codes that have no glyph in the font's encoding. */
uint32_t readCodeGaps(PDFontRec& font) {
  constexpr uint32_t lineEndsAndSpace = kFontLacksReturn | kFontLacksLineFeed | kFontLacksSpace;
  const bool latin = font.charSet == kPDStandardRomanCharSet;
  if (font.isType3() || font.encodingIndex == kPDBuiltInEncoding) return 0;
  if (font.encodingIndex < kPDFirstCustomEncoding)
    return lineEndsAndSpace | (latin ? kFontLacksTab | kFontLacksNull : 0);
  if (!latin) return 0;
  const GlyphNameTable& names = PDFontAcquireEncodingRec(&font).glyphNames;
  const auto unless = [&](uint8_t code, uint32_t flag) { return names[code] ? 0 : flag; };
  // Tab and NUL count as gaps only if the space has no glyph either. If just code 32 is named, the
  // result is return and line feed, 0x3; if none of the five codes is named, it is 0x67.
  const uint32_t blanks = kFontLacksSpace | unless('\t', kFontLacksTab) | unless('\0', kFontLacksNull);
  return unless('\r', kFontLacksReturn) | unless('\n', kFontLacksLineFeed) | unless(' ', blanks);
}

}  // namespace

int32_t PDFontEncodingIndexFromName(BXAtom name) {
  switch (name) {
    case atoms::MacRomanEncoding: return kPDMacRomanEncoding;
    case atoms::MacExpertEncoding: return kPDMacExpertEncoding;
    case atoms::WinAnsiEncoding: return kPDWinAnsiEncoding;
    default: return kPDBuiltInEncoding;
  }
}

int32_t baseEncodingIndex(KelObj encoding, int32_t charSet) {
  const BXAtom base = nameOf(encoding, atoms::BaseEncoding);
  // A BaseEncoding with an unlisted name gives the built-in encoding, whatever the character set.
  if (base != BXAtomNull) return PDFontEncodingIndexFromName(base);
  return charSet == kPDStandardRomanCharSet ? kPDStandardEncoding : kPDBuiltInEncoding;
}

void readFontDict(PDFontRec& font) {
  PDFontReadBaseName(font);
  const KelObj flags = entryOf(PDFontGetFontDescriptor(&font.glyphFont()), atoms::Flags);
  if (isNumber(flags)) font.descriptorFlags = static_cast<uint32_t>(KelInteger64Value(flags));
  font.cidSystemInfo = PDFontReadCIDSystemInfo(font);
  if (font.isType0()) font.wMode = PDFontReadWMode(font);
  font.charSet = PDFontReadCharSet(font);
  PDFontResolveEncodingIndex(font);
  font.styleBits = readStyleBits(font);
  readBoxOrDefault(font);
  // Only the white-space bits are replaced. The other flags, such as kFontEmptyBBox set just
  // before, must survive.
  font.flags = (font.flags & ~codeGaps) | readCodeGaps(font);
}

// One leading underscore is dropped, and a remaining one marks a multiple master font: "_Abc"
// becomes the Type 1 font "Abc", while "Abc_400" becomes an MMType1 font stored as "Abc_400_".
void makeFontFromName(PDFontRec& font, std::string_view name) {
  if (name.starts_with('_')) name.remove_prefix(1);
  font.subtype = name.find('_') != name.npos ? atoms::MMType1 : atoms::Type1;
  font.flags = kFontLacksReturn | kFontLacksLineFeed;
  PDFontSetBaseFontFromName(font, name);
  readBoxOrDefault(font);
}

}  // namespace tovk
