/* Parses a font dictionary into a PDFontRec. Private to src/fonts. */
#pragma once

#include "fonts/records/font.h"

namespace tovk {

/* Fills a record whose `subtype` and `descendants` are already set, or updates it after its dictionary has
 * changed. Raises badFont. */
void readFontDict(PDFontRec& font);
/* Fills a new record that has no dictionary. */
void makeFontFromName(PDFontRec& font, std::string_view name);

/* Returns the encoding index for an encoding name; kPDBuiltInEncoding for any name but MacRomanEncoding,
 * MacExpertEncoding and WinAnsiEncoding. */
int32_t PDFontEncodingIndexFromName(BXAtom name);
/* Returns the index of the encoding that Differences apply to: the BaseEncoding, or else the default for
 * `charSet`. */
int32_t baseEncodingIndex(KelObj encoding, int32_t charSet);

/* Sets `fontBBox`; false when the font has no usable one. */
bool PDFontReadBBox(PDFontRec& font);

}  // namespace tovk
