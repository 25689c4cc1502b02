/* Encodings: mappings from character codes to glyphs. */
#pragma once

#include <array>

#include "platform/fonts/font.h"

namespace tovk::gv {

/* Code page numbers that stand for a font's symbol cmap or its Macintosh Roman cmap. */
inline constexpr int symbolCodePage = -999, otherSymbolCodePage = 99999, macRomanCodePage = -10000;

/* The interface to a named CMap. platform/fonts does not parse CMaps; src/fonts does, and registers a
 * CMapFinder. */
class CMap : public TAVObject {
 public:
  struct Code {
    uint32_t value = 0;   /* a CID, or a text of up to four bytes */
    uint8_t textSize = 0; /* 0 for a CID */
    uint8_t font = 0;     /* the component font that the CMap selects */
    size_t length = 0;    /* the length of the input code, in bytes */
  };
  /* Decodes the first code; length is 0 if `text` is empty. */
  virtual Code next(std::string_view text) const = 0;
  virtual std::string GetName() const = 0;
  virtual CharacterCollection GetROS() const = 0;
  virtual bool GetWritingDirection() const = 0; /* true for vertical writing */
};
using CMapRef = TAVRef<CMap>;

using CMapFinder = CMapRef (*)(std::string_view name);
void GVSetCMapFinder(CMapFinder finder);
/* Null if there is no such CMap. */
CMapRef GVFindCMap(std::string_view name);

/* Maps the CIDs of a character collection to glyphs, through Unicode if the font is not keyed by those
 * CIDs. */
struct CIDMeaning {
  explicit CIDMeaning(const CharacterCollection& collection);
  uint32_t glyph(const Font& font, uint32_t cid) const;

  const std::string ordering;
  const CMapRef characters; /* CID to Unicode; if null, CIDs are used as glyph IDs */
};

using GlyphNames = std::array<std::string, 256>;

enum PredefinedEncoding {
  /* Like predefinedHost for installed text fonts; the font's built-in encoding for all other fonts. */
  predefinedOwn = 0,
  predefinedSubstitute = 2, /* the same mapping as predefinedHost */
  predefinedHost = 3,       /* the code page of the client's C strings (hostCodePage) */
  predefinedMarks = 9,      /* this and the next two are UTF-16BE */
  predefinedUnicode = 12,
  predefinedUnicodeNames = 13
};

class Encoding;
using EncodingRef = TAVRef<Encoding>;

class Encoding : public TAVObject {
 public:
  /* Maps one-byte codes through glyph names. For `ownNamesFirst`, see Font::glyphOfName. */
  static EncodingRef fromGlyphNames(const GlyphNames& names, bool ownNamesFirst);
  /* Uses a TrueType cmap subtable. Codes are UTF-16BE for a Unicode subtable, else single bytes. */
  static EncodingRef fromCmap(uint16_t platform, uint16_t encoding);
  /* Uses a CMap. For a font that is not CID-keyed, CIDs are converted to Unicode and looked up by
   * character. */
  static EncodingRef fromCMap(const CMapRef& cmap);
  /* Returns null unless `number` is a PredefinedEncoding. */
  static EncodingRef fromPredefined(int number);
  /* Takes the number of a Windows code page, or one of the constants above. Returns null for any other. */
  static EncodingRef fromCodePage(int number);
  /* Uses each one-byte code as a glyph ID. */
  static EncodingRef fromGlyphNumbers();
  /* Combines one-byte encodings: the first that has a glyph for a code wins. Null encodings are skipped. */
  static EncodingRef firstOf(std::vector<EncodingRef> encodings);

  /* Returns the glyph of the first code in `text`, or 0. `length` receives the code's size in bytes; 0 if
   * `text` is empty. */
  virtual uint32_t glyph(const Font& font, std::string_view text, size_t& length) const = 0;
  /* Whether the font has the cmap subtable that the encoding uses, if it uses one. */
  virtual bool suits(const Font&) const { return true; }

  /* For character encodings: character() decodes the first character of a text, and code() encodes a
   * character. They return 0 or an empty string if there is no mapping. */
  virtual char32_t character(std::string_view, size_t& length) const {
    length = 0;
    return 0;
  }
  virtual std::string code(char32_t) const { return {}; }

  /* The glyph name of a one-byte code; empty if the encoding has no names. */
  virtual std::string GetNthName(uint8_t) const { return {}; }
  /* Returns the PredefinedEncoding value plus 1; 0 if this is not a predefined encoding. */
  virtual int GetWhichPreDefined() const { return 0; }
  virtual CMapRef GetCMap() const { return {}; }
  /* The platform and encoding ID of a cmap subtable. */
  virtual std::pair<uint16_t, uint16_t> GetSFNTEncoding() const { return {3, 1}; }
};

}  // namespace tovk::gv
