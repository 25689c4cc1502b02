/* Writes a gv::Font as a font program for embedding in a PDF file. Also gives the font layer
 * (platform/fonts) its callbacks for finding CMaps and for writing PostScript fonts. */
#pragma once

#include <optional>

#include "fonts/bytes.h"
#include "platform/fonts/font.h"

namespace tovk {

/* Returns a program for FontFile2 (TrueType) or FontFile3 (bare CFF). With a `subsetName`, it contains
 * only `glyphs`, which must be sorted, and their components. Glyphs keep their glyph IDs or CIDs. Raises
 * badFontProgram if the font cannot be written. */
Vector<uint8_t> GVFontDictStreamForPDF(gv::Font& font, bool cidKeyed, const Vector<uint16_t>& glyphs,
                                       std::string_view subsetName);

/* Returns an OpenType program for FontFile3, including its layout tables. Glyphs that are not in `glyphs`,
 * which must be sorted, keep their IDs but are emptied. Raises badFontProgram unless the font is an
 * embeddable OpenType font. */
Vector<uint8_t> GVFontDictStreamOTForPDF(gv::Font& font, const Vector<uint16_t>& glyphs);

/* For a text font whose characters are found only through a Unicode or Macintosh subtable, which many viewers
 * do not read: returns a cmap table with a Windows subtable for the characters of `glyphs`, which must be
 * sorted. For other fonts returns nothing, since their own table serves. */
std::optional<Vector<uint8_t>> missingWindowsCmap(const gv::Font& font, const Vector<uint16_t>& glyphs);

/* Register and unregister the CMap finder and the PostScript font generator. */
void serveFontLayer();
void leaveFontLayer();

}  // namespace tovk
