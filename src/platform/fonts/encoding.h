/* How codes choose glyphs. */
#pragma once

#include <array>

#include "platform/fonts/font.h"

namespace tovk::gv {

/* A CMap by its name. The layer has none of its own: whoever reads them registers a finder. */
class CMap : public TAVObject {
 public:
  struct Code {
    uint32_t value = 0; /* a CID, or a character where `isCharacter` */
    bool isCharacter = false;
    size_t length = 0;
  };
  virtual Code next(std::string_view text) const = 0; /* length 0 at the end */
  virtual std::string GetName() const = 0;
  virtual CharacterCollection GetROS() const = 0;
  virtual bool GetWritingDirection() const = 0; /* 1 vertical */
};
using CMapRef = TAVRef<CMap>;

using CMapFinder = CMapRef (*)(std::string_view name);
void GVSetCMapFinder(CMapFinder finder);
CMapRef GVFindCMap(std::string_view name);

using GlyphNames = std::array<std::string, 256>;

class Encoding;
using EncodingRef = TAVRef<Encoding>;

class Encoding : public TAVObject {
 public:
  static EncodingRef fromGlyphNames(const GlyphNames& names);
  static EncodingRef fromCmap(uint16_t platform, uint16_t encoding);
  static EncodingRef fromCMap(const CMapRef& cmap);
  /* 0 a font's own, 2 and 3 the host's, 9, 12 and 13 UTF-16. */
  static EncodingRef fromPredefined(int number);
  static EncodingRef fromCodePage(int number);

  /* The glyph for the first code, and how many bytes that took: none at the end of the text. */
  virtual uint32_t glyph(const Font& font, std::string_view text, size_t& length) const = 0;

  virtual std::string GetNthName(uint8_t) const { return {}; }
  virtual int GetWhichPreDefined() const { return 0; }
  virtual CMapRef GetCMap() const { return {}; }
  virtual std::pair<uint16_t, uint16_t> GetSFNTEncoding() const { return {3, 1}; } /* platform and encoding */
};

}  // namespace tovk::gv
