/* The strings that a font shows, as text of other encodings. The exported half is in tovk/pd/fonts.h. */
#pragma once

#include <optional>
#include <span>
#include <string_view>

#include "support/memory.h"
#include "tovk/pd/fonts.h"

namespace tovk {

/* The characters of a string: by the ToUnicode CMap, else by the character collection or the glyph names.
 * Empty for a font that has none. Raises for a missing or damaged CMap. */
String16 unicodeOfCodes(PDFont font, std::string_view codes);

/* The same in the host encoding, as PDFontXlateToHost gives them. */
String hostTextOfCodes(PDFont font, std::string_view codes);

/* As PDFontXlateString, into PDFDocEncoding. Raises badParameter for a font without an encoding. */
void PDFontXlateStringToPDFDoc(PDFont font, const uint8_t* codes, uint8_t* out, int32_t count);

struct HostCharacters {
  String codes;
  Vector<BXFixedPoint> advances; /* one for each code */
  bool unmapped = false;         /* a code became a space */
};
/* Host characters for the codes of a simple font, which come with one advance each. The ligatures fi and fl
 * become two characters that share theirs. Empty for a Type 0 font, or one without an encoding. */
std::optional<HostCharacters> PDFontXlateToHostWithPositions(PDFont font, std::string_view codes,
                                                             std::span<const BXFixedPoint> advances);

/* As PDFontXlateToUCS, but a code that a simple font does not map is read as PDFDocEncoding, and a size of 0
 * returns 0. Plug-ins reach it through a table. */
extern "C" int32_t PDFontXlateToUCSFromPDFDoc(PDFont font, const uint8_t* codes, int32_t length, uint8_t* out,
                                              int32_t size);

}  // namespace tovk
