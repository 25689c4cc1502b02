/* Reads a font dictionary into its record. Only the font layer includes this. */
#pragma once

#include "fonts/records/font.h"

namespace tovk {

/* Fills a new record, whose subtype and descendants are set. Raises badFont. */
void readFontDict(PDFontRec& font);
/* Fills a new record that has no dictionary. */
void makeFontFromName(PDFontRec& font, std::string_view name);

/* Both take their field from the dictionary. */
void PDFontReadBaseName(PDFontRec& font);
void PDFontResolveEncodingIndex(PDFontRec& font);

/* kPDBuiltInEncoding for any name but MacRomanEncoding, MacExpertEncoding and WinAnsiEncoding. */
int32_t PDFontEncodingIndexFromName(BXAtom name);
/* What the Differences of an encoding dictionary start from, in a font with that character set. */
int32_t baseEncodingIndex(KelObj encoding, int32_t charSet);

/* Sets `fontBBox`; false when the font has no usable one. */
bool PDFontReadBBox(PDFontRec& font);

}  // namespace tovk
