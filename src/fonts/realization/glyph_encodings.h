/* Maps the character codes of a PDFont to the glyphs of its realized font (ISO 32000-1, 9.6.6). */
#pragma once

#include "fonts/records/font.h"
#include "platform/fonts/encoding.h"

namespace tovk {

/* Returns the mapping from codes to glyphs of `realized`. For a simple font, the rule of the PDF standard
 * is tried first, then the font program's other mappings, since files often declare the wrong encoding.
 * For a Type 0 font, returns the predefined CMap, or null if the CMap is embedded. */
gv::EncodingRef PDFontBuildEncoding(PDFont font, const gv::Font& realized);

/* Returns an encoding with the glyph names that a simple font's dictionary defines; it works with any font
 * that uses the standard names. A font without an encoding gets WinAnsiEncoding. */
gv::EncodingRef PDFontMakeGlyphNameEncoding(PDFont font);

/* Whether a font's name suggests pictures, signs or bars, for which letters would be no substitute. */
bool namesPictorialFont(std::string_view name);

/* Whether `realized` substitutes for ZapfDingbats but lacks its glyph names ("a1"...), so that glyphs must
 * be looked up by Unicode character. */
bool servesAsPiFont(PDFont font, const gv::Font& realized);

}  // namespace tovk
