/* Encodings: mappings from character codes to glyphs. */
#pragma once

#include <array>

#include "platform/fonts/font.h"

namespace tovk::gv {

/* A CMap by its name. The layer has none of its own: the code that parses CMaps registers a finder. */
class CMap : public TAVObject {
 public:
  struct Code {
    uint32_t value = 0;   /* a CID, or a text of up to four bytes */
    uint8_t textSize = 0; /* 0 for a CID */
    uint8_t font = 0;     /* in CMaps that choose between fonts */
    size_t length = 0;    /* how many bytes the code took */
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

/* Maps the CIDs of a collection to characters, for fonts that are not keyed by them. */
struct CIDMeaning {
  explicit CIDMeaning(const CharacterCollection& collection);
  uint32_t glyph(const Font& font, uint32_t cid) const;

  const std::string ordering;
  const CMapRef characters; /* when empty, CIDs are used as glyph IDs */
};

using GlyphNames = std::array<std::string, 256>;

enum PredefinedEncoding {
  predefinedOwn = 0,        /* the host encoding for installed text fonts, the built-in one for all others */
  predefinedSubstitute = 2, /* the host encoding */
  predefinedHost = 3,       /* likewise */
  predefinedMarks = 9,      /* these three are UTF-16, high byte first */
  predefinedUnicode = 12,
  predefinedUnicodeNames = 13
};

class Encoding;
using EncodingRef = TAVRef<Encoding>;

class Encoding : public TAVObject {
 public:
  /* In a TrueType font names stand for characters, unless its own names shall count first. */
  static EncodingRef fromGlyphNames(const GlyphNames& names, bool ownNamesFirst);
  /* One-byte codes for symbols and the Macintosh, UTF-16 for Unicode. */
  static EncodingRef fromCmap(uint16_t platform, uint16_t encoding);
  /* Where a font has no CIDs, they are taken for the characters that they stand for. */
  static EncodingRef fromCMap(const CMapRef& cmap);
  /* Empty unless `number` is a PredefinedEncoding. */
  static EncodingRef fromPredefined(int number);
  static EncodingRef fromCodePage(int number);
  /* One-byte codes that are the numbers of their glyphs. */
  static EncodingRef fromGlyphNumbers();
  /* A code shows the glyph of the first of several one-byte encodings that has one for it. Empty ones are
   * skipped. */
  static EncodingRef firstOf(std::vector<EncodingRef> encodings);

  /* The glyph for the first code, and how many bytes that took: none at the end of the text. */
  virtual uint32_t glyph(const Font& font, std::string_view text, size_t& length) const = 0;
  virtual bool suits(const Font&) const { return true; }

  /* For text encodings: the first character of a text, and the code of a character; nothing where there is
   * none. */
  virtual char32_t character(std::string_view, size_t& length) const {
    length = 0;
    return 0;
  }
  virtual std::string code(char32_t) const { return {}; }

  virtual std::string GetNthName(uint8_t) const { return {}; }
  /* The PredefinedEncoding plus 1; 0 for other encodings. */
  virtual int GetWhichPreDefined() const { return 0; }
  virtual CMapRef GetCMap() const { return {}; }
  virtual std::pair<uint16_t, uint16_t> GetSFNTEncoding() const { return {3, 1}; } /* platform and encoding */
};

}  // namespace tovk::gv
