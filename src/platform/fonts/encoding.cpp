/*
 * Turns the code at the front of a text into a glyph of a given font and reports how many bytes
 * the code took. The subclasses differ in the route: glyph names, a cmap subtable, the bare
 * number, a Unicode character or a CMap; the static functions of Encoding at the end choose among
 * them. A glyph of 0 means that none was found, and the length still tells the caller how far to
 * advance. Routes through CIDs rely on CIDMeaning, which looks up a CMap when it is constructed,
 * so GVSetCMapFinder has to be called before that.
 */
#include "platform/fonts/encoding.h"

#include <atomic>

#include "platform/fonts/sfnt_ids.h"
#include "support/big_endian.h"
#include "support/text/code_pages.h"
#include "support/text/host_encodings.h"

namespace tovk::gv {
namespace {

/* Symbol fonts map their one-byte codes from this character of the Private Use Area on. */
constexpr uint32_t symbolCodeOffset = 0xF000;
constexpr size_t mostCmapsTried = 8; /* a hostile font can list thousands of subtables */

constexpr auto bytesOf = codeBytes<std::string>;

// Shared by all threads, hence atomic. Null until GVSetCMapFinder sets it.
std::atomic<CMapFinder> finder;

// Returns 0 both for an empty text and for a zero byte; only `length` tells them apart.
uint8_t takeByte(std::string_view text, size_t& length) {
  length = !text.empty();
  return text.empty() ? uint8_t{0} : static_cast<uint8_t>(text[0]);
}

// Needs at + 1 < text.size(). The casts to uint8_t keep bytes from 0x80 up from being
// sign-extended where char is signed.
uint32_t unitAt(std::string_view text, size_t at) {
  return static_cast<uint32_t>(static_cast<uint8_t>(text[at]) << 8 | static_cast<uint8_t>(text[at + 1]));
}

char32_t takeUTF16(std::string_view text, size_t& length) {
  // A single leftover byte yields character 0 but length 1, so a caller that steps through the
  // text still moves on.
  length = std::min<size_t>(text.size(), 2);
  if (length < 2) return 0;
  const uint32_t first = unitAt(text, 0);
  // The shifts compare the top six bits, which mark the halves of a surrogate pair. D83D DE00
  // gives 0x10000 + (0x3D << 10 | 0x200) = 0x1F600. A half without its partner is returned as it
  // stands, with length 2.
  if (first >> 10 != 0xD800 >> 10 || text.size() < 4 || unitAt(text, 2) >> 10 != 0xDC00 >> 10) return first;
  length = 4;
  return 0x10000 + ((first & 0x3FF) << 10 | (unitAt(text, 2) & 0x3FF));
}

/* ---- Glyphs by their names, or straight from a cmap ---- */

struct NameEncoding : Encoding {
  NameEncoding(const GlyphNames& names, bool ownNamesFirst) : names(names), ownNamesFirst(ownNamesFirst) {}
  uint32_t glyph(const Font& font, std::string_view text, size_t& length) const override {
    // For an empty text this fetches names[0], which the test of `length` then discards.
    const std::string& name = names[takeByte(text, length)];
    return length == 0 || name.empty() ? 0 : font.glyphOfName(name, ownNamesFirst);
  }
  std::string GetNthName(uint8_t code) const override { return names[code]; }
  const GlyphNames names;
  const bool ownNamesFirst;
};

struct CmapEncoding : Encoding {
  CmapEncoding(uint16_t platform, uint16_t encoding) : platform(platform), encoding(encoding) {}
  uint32_t glyph(const Font& font, std::string_view text, size_t& length) const override {
    // The IDs of the subtable decide the size of a code: UTF-16 for Unicode subtables, one byte
    // for others.
    const uint32_t code =
        sfnt::isUnicode(platform, encoding) ? takeUTF16(text, length) : takeByte(text, length);
    return length == 0 ? 0 : font.glyphOfCode(platform, encoding, code);
  }
  bool suits(const Font& font) const override { return GVFontHasCmap(font, platform, encoding); }
  std::pair<uint16_t, uint16_t> GetSFNTEncoding() const override { return {platform, encoding}; }
  const uint16_t platform, encoding;
};

struct NumberEncoding : Encoding {
  uint32_t glyph(const Font& font, std::string_view text, size_t& length) const override {
    const uint8_t code = takeByte(text, length);
    // Needs no test of `length`, because an empty text gives code 0 and thus glyph 0 either way.
    return font.hasGlyph(code) ? code : 0;
  }
};

// Each encoding is offered the same single byte, and the first nonzero glyph wins. The length is 1
// whichever succeeds, so what the encodings report is dropped. Names and IDs come from
// encodings[0], which exists because firstOf makes no empty list.
struct FirstOfEncodings : Encoding {
  explicit FirstOfEncodings(std::vector<EncodingRef> encodings) : encodings(std::move(encodings)) {}
  uint32_t glyph(const Font& font, std::string_view text, size_t& length) const override {
    takeByte(text, length);
    size_t ignored;
    for (const EncodingRef& encoding : encodings)
      if (const uint32_t glyph = encoding->glyph(font, text.substr(0, 1), ignored)) return glyph;
    return 0;
  }
  std::string GetNthName(uint8_t code) const override { return encodings[0]->GetNthName(code); }
  std::pair<uint16_t, uint16_t> GetSFNTEncoding() const override { return encodings[0]->GetSFNTEncoding(); }
  const std::vector<EncodingRef> encodings;
};

/* ---- Characters ---- */

struct TextEncoding : Encoding {
  explicit TextEncoding(int predefined) : predefined(predefined) {}
  uint32_t glyph(const Font& font, std::string_view text, size_t& length) const override {
    const char32_t c = character(text, length);
    return c == 0 ? 0 : font.glyphOfCharacter(c);
  }
  int GetWhichPreDefined() const override { return predefined; }
  // One more than the number given to fromPredefined, which leaves 0 for encodings that are not
  // predefined.
  const int predefined;
};

struct UnicodeEncoding : TextEncoding {
  using TextEncoding::TextEncoding;
  char32_t character(std::string_view text, size_t& length) const override { return takeUTF16(text, length); }
  std::string code(char32_t c) const override {
    // 0xD7C0 is 0xD800 - (0x10000 >> 10), so the offset of the supplementary planes is subtracted
    // in the same step. 0x1F600 gives 0xD7C0 + 0x7D = 0xD83D, then 0xDC00 | 0x200 = 0xDE00.
    return c < 0x10000 ? bytesOf(c, 2) : bytesOf(0xD7C0 + (c >> 10), 2) + bytesOf(0xDC00 | (c & 0x3FF), 2);
  }
};

struct CodePageEncoding : TextEncoding {
  CodePageEncoding(const CodePage& page, int predefined) : TextEncoding(predefined), page(page) {}
  char32_t character(std::string_view text, size_t& length) const override {
    length = 0;
    if (text.empty()) return 0;
    std::string_view rest = text;
    const char16_t c = page.decode(rest);
    // decode removes what it reads from the front of `rest`, so the difference is the size of the
    // code. An undecodable code still reports that size, though its character becomes 0.
    length = text.size() - rest.size();
    return c == replacementCharacter ? 0 : c;
  }
  std::string code(char32_t c) const override {
    // Characters above 0xFFFF are ruled out first, as the cast would turn them into unrelated
    // ones.
    const uint16_t found = c < 0x10000 ? page.encode(static_cast<char16_t>(c)) : uint16_t{0};
    // The value decides the size: 0x41 is written as one byte, 0x82A0 as two.
    return found == 0 ? std::string() : bytesOf(found, found > 0xFF ? 2 : 1);
  }
  // Held by reference, so the page must outlive the encoding.
  const CodePage& page;
};

/* ---- CMaps ---- */

uint32_t glyphOfText(const Font& font, const CMap::Code& code) {
  size_t length;
  // A one-byte value is the character itself; a longer one is UTF-16, of which only the first
  // character counts.
  const char32_t c = code.textSize == 1 ? code.value : takeUTF16(bytesOf(code.value, code.textSize), length);
  const uint32_t glyph = c == 0 ? 0 : font.glyphOfCharacter(c);
  if (glyph != 0) return glyph;
  /* These stand for the half-width space and bar of CJK collections, and few fonts have them. */
  constexpr char32_t enSpace = 0x2002, halfWidthBar = 0xFFE8;
  return c == enSpace ? font.glyphOfCharacter(' ') : c == halfWidthBar ? font.glyphOfCharacter('|') : 0;
}

struct CMapEncoding : Encoding {
  explicit CMapEncoding(const CMapRef& cmap) : cmap(cmap), cids(cmap->GetROS()) {}
  uint32_t glyph(const Font& font, std::string_view text, size_t& length) const override {
    const CMap::Code code = cmap->next(text);
    length = code.length;
    // The CMap may yield text, which is looked up by character, or a CID, whose meaning depends on
    // the font.
    return length == 0 ? 0 : code.textSize > 0 ? glyphOfText(font, code) : cids.glyph(font, code.value);
  }
  CMapRef GetCMap() const override { return cmap; }

  const CMapRef cmap;
  const CIDMeaning cids;
};

/* ---- What a font does on its own ---- */

const CodePage& hostPage() {
  // An unknown host code page falls back to 1252, which findCodePage must therefore always find.
  const CodePage* page = findCodePage(hostCodePage());
  return page ? *page : *findCodePage(1252);
}

struct OwnEncoding : CodePageEncoding {
  OwnEncoding() : CodePageEncoding(hostPage(), 1) {}
  uint32_t glyph(const Font& font, std::string_view text, size_t& length) const override {
    // An installed font with the standard encoding is read through the host's code page, where a
    // code may take more than one byte. All other fonts take one byte per code below.
    if (!font.WasEmbedded() && font.UsesStandardEncoding())
      return CodePageEncoding::glyph(font, text, length);
    const uint8_t code = takeByte(text, length);
    if (length == 0) return 0;
    if (font.GetFontTechnology() != technologyTrueType) {
      const std::string name = font.GetNthDefaultT1EncGlyphName(code);
      return name.empty() ? 0 : font.glyphOfName(name);
    }
    // The first subtable with a glyph for the code wins, so a symbol subtable takes precedence
    // over the others.
    for (auto [platform, encoding] : {std::pair{sfnt::windows, sfnt::windowsSymbol},
                                      {sfnt::macintosh, sfnt::macRoman},
                                      {sfnt::windows, sfnt::windowsUnicode}})
      if (const uint32_t glyph = font.glyphOfCode(platform, encoding, code)) return glyph;
    /* Some producers give their one subtable other IDs, or put symbol codes into a Unicode subtable. */
    std::vector<AvailableCmap> cmaps = font.cmaps();
    cmaps.resize(std::min(cmaps.size(), mostCmapsTried));
    // Each subtable is asked for the plain code and then for its symbol counterpart: 0x41, then
    // 0xF041.
    for (const AvailableCmap& cmap : cmaps)
      for (uint32_t offset : {0u, symbolCodeOffset})
        if (const uint32_t glyph = font.glyphOfCode(cmap.platform, cmap.encoding, offset + code))
          return glyph;
    return 0;
  }
};

}  // namespace

// Affects later lookups only; a CIDMeaning that already exists keeps the CMap it found.
void GVSetCMapFinder(CMapFinder newFinder) { finder = newFinder; }

CMapRef GVFindCMap(std::string_view name) {
  // The copy makes the test and the call use the same pointer, even if another thread replaces the
  // finder in between.
  const CMapFinder find = finder;
  return find ? find(name) : CMapRef();
}

// `characters` is computed from the member `ordering`, which must therefore be declared before it.
// It stays null for a collection without a known meaning, and glyph then passes CIDs straight to
// the font.
CIDMeaning::CIDMeaning(const CharacterCollection& collection)
    : ordering(collection.ordering),
      characters(ordering.empty() || ordering == "Identity"
                     ? CMapRef()
                     : GVFindCMap(collection.registry + '-' + ordering + "-UCS2")) {}

/* An installed font may have the CIDs of another character collection; its glyphs are then found by
 * Unicode character. An embedded font is assumed to have the right CIDs, whatever collection it declares. */
uint32_t CIDMeaning::glyph(const Font& font, uint32_t cid) const {
  const Technology technology = font.GetFontTechnology();
  // Only an installed CID font is asked for its collection. An empty answer counts as a match
  // below, and a composite always takes the CID itself because its own CMap interprets it.
  const auto own = technology == technologyCID && !font.WasEmbedded() ? font.GetROS() : std::nullopt;
  const bool hasCIDs = technology == technologyComposite ||
                       (technology == technologyCID && (!own || own->ordering == ordering));
  if (!characters || hasCIDs) return font.glyphOfCID(cid);
  // The CID is written as two bytes, so a larger one would be cut to a different CID.
  return cid > 0xFFFF ? 0 : glyphOfText(font, characters->next(bytesOf(cid, 2)));
}

EncodingRef Encoding::fromGlyphNames(const GlyphNames& names, bool ownNamesFirst) {
  return TAVMake<NameEncoding>(names, ownNamesFirst);
}
EncodingRef Encoding::fromCmap(uint16_t platform, uint16_t encoding) {
  return TAVMake<CmapEncoding>(platform, encoding);
}
EncodingRef Encoding::fromCMap(const CMapRef& cmap) {
  return cmap ? EncodingRef(TAVMake<CMapEncoding>(cmap)) : EncodingRef();
}

EncodingRef Encoding::fromGlyphNumbers() { return TAVMake<NumberEncoding>(); }

EncodingRef Encoding::firstOf(std::vector<EncodingRef> encodings) {
  // Callers may pass the null results of other factories; they are dropped here, and null comes
  // back if nothing remains.
  std::erase(encodings, EncodingRef());
  return encodings.empty() ? EncodingRef() : EncodingRef(TAVMake<FirstOfEncodings>(std::move(encodings)));
}

EncodingRef Encoding::fromPredefined(int number) {
  switch (number) {
    case predefinedOwn: return TAVMake<OwnEncoding>();
    // These two share one encoding and differ only in the number that GetWhichPreDefined reports.
    case predefinedSubstitute:
    case predefinedHost: return TAVMake<CodePageEncoding>(hostPage(), number + 1);
    case predefinedMarks:
    case predefinedUnicode:
    case predefinedUnicodeNames: return TAVMake<UnicodeEncoding>(number + 1);
    default: return {};
  }
}

EncodingRef Encoding::fromCodePage(int number) {
  if (number == symbolCodePage || number == otherSymbolCodePage)
    return fromCmap(sfnt::windows, sfnt::windowsSymbol);
  if (number == macRomanCodePage) return fromCmap(sfnt::macintosh, sfnt::macRoman);
  /* The numbers -9999 to -9996 stand for the Macintosh CJK encodings. They differ from these Windows code
   * pages in only a few characters, so the code pages are used instead. */
  constexpr int32_t macintosh[] = {932, 936, 949, 950};
  // The range test guards the index: -9999 gives entry 0, which is 932, and -9996 gives entry 3,
  // which is 950.
  const CodePage* page = findCodePage(number >= -9999 && number <= -9996 ? macintosh[number + 9999] : number);
  return page ? EncodingRef(TAVMake<CodePageEncoding>(*page, 0)) : EncodingRef();
}

}  // namespace tovk::gv
