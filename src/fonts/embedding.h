/* What the font layer and the font formats do for each other: named CMaps and PostScript fonts for the layer,
 * and the layer's fonts written for PDF files. */
#pragma once

#include "fonts/bytes.h"
#include "platform/fonts/font.h"

namespace tovk {

/* A program for FontFile2 (TrueType) or FontFile3 (bare CFF). With a subset name it has only the listed
 * glyphs, which are sorted, and what those are made of. Glyphs keep their numbers: where they have CIDs as
 * those. Raises badFontProgram when the font cannot be written. */
Vector<uint8_t> GVFontDictStreamForPDF(gv::Font& font, bool cidKeyed, const Vector<uint16_t>& glyphs,
                                       std::string_view subsetName);

/* An OpenType font for FontFile3, with all that its features need: the glyphs that are not listed stay, but
 * are empty. Only for fonts that are OpenType themselves. */
Vector<uint8_t> GVFontDictStreamOTForPDF(gv::Font& font, const Vector<uint16_t>& glyphs);

/* CMaps and PostScript fonts for the layer. */
void serveFontLayer();
void leaveFontLayer();

}  // namespace tovk
