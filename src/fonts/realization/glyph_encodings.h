/* From the codes of a PDFont to the glyphs of the font that realizes it (ISO 32000-1, 9.6.6). */
#pragma once

#include "fonts/records/font.h"
#include "platform/fonts/encoding.h"

namespace tovk {

/* For a simple font the rule of the standard comes first. A code for which that finds no glyph tries the
 * other ways that the font offers, since files often state the wrong one. For a Type 0 font it is the
 * predefined CMap, and empty when the CMap is embedded. */
gv::EncodingRef PDFontBuildEncoding(PDFont font, const gv::Font& realized);

/* The glyph names of a simple font as its dictionary gives them, for any font that knows the usual names. */
gv::EncodingRef encodingByGlyphNames(PDFont font);

/* Whether a font that stands in for ZapfDingbats knows those glyphs by their characters only. */
bool servesAsPiFont(PDFont font, const gv::Font& realized);

}  // namespace tovk
