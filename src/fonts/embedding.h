/* Writes the font layer's fonts as programs for PDF files, and registers the services that the layer needs
 * from the font formats. */
#pragma once

#include "fonts/bytes.h"
#include "platform/fonts/font.h"

namespace tovk {

/* A program for FontFile2 (TrueType) or FontFile3 (bare CFF). With a subset name it has only the listed
 * glyphs, which are sorted, and their components. Glyphs keep their glyph IDs or CIDs. Raises badFontProgram
 * when the font cannot be written. */
Vector<uint8_t> GVFontDictStreamForPDF(gv::Font& font, bool cidKeyed, const Vector<uint16_t>& glyphs,
                                       std::string_view subsetName);

/* An OpenType font for FontFile3, with all that its features need: the glyphs that are not listed stay, but
 * are empty. Only for fonts that are OpenType themselves. */
Vector<uint8_t> GVFontDictStreamOTForPDF(gv::Font& font, const Vector<uint16_t>& glyphs);

/* Register and unregister the CMap finder and the PostScript font generator. */
void serveFontLayer();
void leaveFontLayer();

}  // namespace tovk
