#include "platform/fonts/encoding.h"

#include <atomic>

#include "support/text/code_pages.h"

namespace tovk::gv {
namespace {

std::atomic<CMapFinder> finder;

uint8_t takeByte(std::string_view text, size_t& length) {
  length = !text.empty();
  return text.empty() ? uint8_t{0} : static_cast<uint8_t>(text[0]);
}

struct NameEncoding : Encoding {
  explicit NameEncoding(const GlyphNames& names) : names(names) {}
  uint32_t glyph(const Font& font, std::string_view text, size_t& length) const override {
    const std::string& name = names[takeByte(text, length)];
    return length == 0 || name.empty() ? 0 : font.glyphOfName(name);
  }
  std::string GetNthName(uint8_t code) const override { return names[code]; }
  const GlyphNames names;
};

struct CmapEncoding : Encoding {
  CmapEncoding(uint16_t platform, uint16_t encoding) : platform(platform), encoding(encoding) {}
  uint32_t glyph(const Font& font, std::string_view text, size_t& length) const override {
    const uint8_t code = takeByte(text, length);
    return length == 0 ? 0 : font.glyphOfCode(platform, encoding, code);
  }
  std::pair<uint16_t, uint16_t> GetSFNTEncoding() const override { return {platform, encoding}; }
  const uint16_t platform, encoding;
};

struct CMapEncoding : Encoding {
  explicit CMapEncoding(const CMapRef& cmap) : cmap(cmap) {}
  uint32_t glyph(const Font& font, std::string_view text, size_t& length) const override {
    const CMap::Code code = cmap->next(text);
    length = code.length;
    return length == 0 ? 0 : code.isCharacter ? font.glyphOfCharacter(code.value) : font.glyphOfCID(code.value);
  }
  CMapRef GetCMap() const override { return cmap; }
  const CMapRef cmap;
};

struct UnicodeEncoding : Encoding {
  explicit UnicodeEncoding(int number) : number(number) {}
  uint32_t glyph(const Font& font, std::string_view text, size_t& length) const override {
    auto unit = [&](size_t at) { return static_cast<uint32_t>(static_cast<uint8_t>(text[at]) << 8 | static_cast<uint8_t>(text[at + 1])); };
    length = std::min<size_t>(text.size(), 2);
    if (length < 2) return 0;
    uint32_t character = unit(0);
    if (character >> 10 == 0xD800 >> 10 && text.size() >= 4 && unit(2) >> 10 == 0xDC00 >> 10) {
      character = 0x10000 + ((character & 0x3FF) << 10 | (unit(2) & 0x3FF));
      length = 4;
    }
    return font.glyphOfCharacter(character);
  }
  int GetWhichPreDefined() const override { return number; }
  const int number;
};

struct CodePageEncoding : Encoding {
  CodePageEncoding(const CodePage& page, int number) : page(page), number(number) {}
  uint32_t glyph(const Font& font, std::string_view text, size_t& length) const override {
    length = 0;
    if (text.empty()) return 0;
    std::string_view rest = text;
    const char16_t character = page.decode(rest);
    length = text.size() - rest.size();
    return font.glyphOfCharacter(character);
  }
  int GetWhichPreDefined() const override { return number; }
  const CodePage& page;
  const int number;
};

/* The names that a Type 1 font gives to its codes itself. */
struct OwnEncoding : Encoding {
  uint32_t glyph(const Font& font, std::string_view text, size_t& length) const override {
    const uint8_t code = takeByte(text, length);
    if (length == 0) return 0;
    if (font.GetFontTechnology() != technologyTrueType) {
      const std::string name = font.GetNthDefaultT1EncGlyphName(code);
      return name.empty() ? 0 : font.glyphOfName(name);
    }
    for (auto [platform, encoding] : {std::pair<uint16_t, uint16_t>{3, 0}, {1, 0}, {3, 1}})
      if (const uint32_t glyph = font.glyphOfCode(platform, encoding, code)) return glyph;
    return 0;
  }
};

}  // namespace

void GVSetCMapFinder(CMapFinder newFinder) { finder = newFinder; }

CMapRef GVFindCMap(std::string_view name) {
  const CMapFinder find = finder;
  return find ? find(name) : CMapRef();
}

EncodingRef Encoding::fromGlyphNames(const GlyphNames& names) { return TAVMake<NameEncoding>(names); }
EncodingRef Encoding::fromCmap(uint16_t platform, uint16_t encoding) { return TAVMake<CmapEncoding>(platform, encoding); }
EncodingRef Encoding::fromCMap(const CMapRef& cmap) { return cmap ? EncodingRef(TAVMake<CMapEncoding>(cmap)) : EncodingRef(); }

EncodingRef Encoding::fromPredefined(int number) {
  if (number == 0) return TAVMake<OwnEncoding>();
  if (number == 9 || number == 12 || number == 13) return TAVMake<UnicodeEncoding>(number);
  if (number == 2 || number == 3) return TAVMake<CodePageEncoding>(*findCodePage(1252), number);
  return {};
}

EncodingRef Encoding::fromCodePage(int number) {
  if (number == -999 || number == 99999) return fromCmap(3, 0);
  if (number == -10000) return fromCmap(1, 0);
  const CodePage* page = findCodePage(number);
  return page ? EncodingRef(TAVMake<CodePageEncoding>(*page, 0)) : EncodingRef();
}

}  // namespace tovk::gv
