/* What the codes of a font mean: how a string is cut into codes, their glyph names, and their counterparts
 * in the host encoding (that of the client's C strings) and in PDFDocEncoding.
 *
 * The records of the predefined encodings (NamedEncoding) are constants. Every other record is built on
 * first use and lives until the font's document closes, so callers inside the library never release one. */
#pragma once

#include <span>

#include "fonts/codes/text_converter.h"
#include "fonts/encodings/tables.h"
#include "tovk/pd/fonts.h"

namespace tovk {

/* Maps each code to a code of another one-byte encoding, or to kPDUnmappedCode. */
using CodeTable = std::array<uint16_t, 256>;

struct PDFontEncodingRec : BXAlloc, NotCopied { /* not copied, since `reader` points into it */
  PDFontEncodingRec() = default;

  /* Returns the glyph name of a code, falling back on the base encoding; null if there is none. */
  const char* glyphName(uint8_t code) const;

  /* The glyph names as clients get them. An entry is null for an unused code, and also for an ASCII
   * character that has its usual name; glyphName() fills those in. */
  GlyphNameTable glyphNames = {};
  CodeTable toHost = {};
  CodeTable toPDFDoc = {};
  PDCodeReader reader = PDGlyphNameReaderNew(&glyphNames);
  PDTextConverter converter;
  /* The font's character set, unless Differences has glyphs outside that set. */
  int32_t charSet = kPDUnknownCharSet;
  /* The base encoding, as a value of PDFontRec::encodingIndex. The record of a predefined encoding has
   * that encoding's own index. */
  int32_t baseIndex = kPDBuiltInEncoding;
};

/* `encoding` must be in the range macRoman to latin1. */
const PDFontEncodingRec& builtInEncodingRec(NamedEncoding encoding);
/* Returns the `glyphNames` of builtInEncodingRec for a NamedEncoding number; null for an index outside 0
 * to 5. */
const char* const* PDAcquireBuiltInEncodingArray(int32_t index);
const char* const* PDAcquireLatin1EncodingArray();

/* Returns the font's encoding record; for kPDBuiltInEncoding it has no glyph names. Raises noCMap or
 * badCMap if the CMap of a Type 0 font is missing or damaged. */
const PDFontEncodingRec& PDFontAcquireEncodingRec(PDFont font);
/* Like PDFontAcquireEncodingRec, but returns null for kPDBuiltInEncoding. */
const PDFontEncodingRec* PDFontGetEncodingRec(PDFont font);
/* Returns a record whose reader is the font's ToUnicode CMap. Raises noCMap or badCMap if that CMap is
 * missing or damaged. */
const PDFontEncodingRec& PDFontAcquireToUnicodeRec(PDFont font);

/* A font's glyph names, with a second table for the codes that its encoding leaves out. */
class PDFontEncodingArray {
 public:
  /* With `complete`, the ASCII names of a Latin base encoding are filled in. */
  PDFontEncodingArray(PDFont font, bool complete);
  /* The ASCII names are always filled in; with `fromProgram`, a font without a Latin base encoding takes the
   * missing names from the font program. */
  PDFontEncodingArray(PDFont font, int32_t realizedFont, bool fromProgram);

  bool empty() const { return !names_ && !fallback_; }
  /* Null for a code without a name. */
  const char* GetName(uint8_t code) const {
    if (names_ && names_[code]) return names_[code];
    return fallback_ ? fallback_[code] : nullptr;
  }

 private:
  const char* const* names_ = nullptr;
  const char* const* fallback_ = nullptr;
};

}  // namespace tovk
