/* Converts strings in a font's encoding to other encodings. The exported functions are in tovk/pd/fonts.h. */
#pragma once

#include <optional>
#include <span>
#include <string_view>

#include "fonts/codes/code_reader.h"
#include "support/memory.h"
#include "tovk/pd/fonts.h"

namespace tovk {

/* Converts a string to Unicode with the ToUnicode CMap, or else the character collection or the glyph
 * names. Empty if the font has none of these. Raises for a missing or damaged CMap. */
String16 unicodeOfCodes(PDFont font, std::string_view codes);

/* Returns the CMap from the CIDs of a Type 0 font to Unicode: that of its character collection or, for a font
 * like Arial that is not embedded, that of its well-known glyph order. Null if neither is known. */
CMapRef unicodeOfCIDs(PDFont font);

/* Like unicodeOfCodes, but converts to the host encoding (that of the client's C strings), as
 * PDFontXlateToHost does. */
String hostTextOfCodes(PDFont font, std::string_view codes);

/* Like PDFontXlateString, but converts to PDFDocEncoding. Raises badParameter for a font without an
 * encoding. */
void PDFontXlateStringToPDFDoc(PDFont font, const uint8_t* codes, uint8_t* out, int32_t count);

struct HostCharacters {
  String codes;
  Vector<BXFixedPoint> advances; /* one for each code */
  bool unmapped = false;         /* an unmapped code was replaced by a space */
};
/* Converts the codes of a simple font to the host encoding; `advances` has one entry per code. The
 * ligatures fi and fl become two characters, which share the ligature's advance. Returns nullopt for a
 * Type 0 font or a font without an encoding. Nothing in the library calls it. */
std::optional<HostCharacters> PDFontXlateToHostWithPositions(PDFont font, std::string_view codes,
                                                             std::span<const BXFixedPoint> advances);

/* Like PDFontXlateToUCS, but an unmapped code of a simple font is read as PDFDocEncoding, and a size of 0
 * returns 0. Plug-ins call this through a function table. */
extern "C" int32_t PDFontXlateToUCSFromPDFDoc(PDFont font, const uint8_t* codes, int32_t length, uint8_t* out,
                                              int32_t size);

}  // namespace tovk
