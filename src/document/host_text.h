/* Text of PDF files in the host's encoding, PDF date strings, and the color values of annotations. */
#pragma once

#include <string_view>

#include "document/preferences.h"
#include "tovk/pd/preferences.h"
#include "tovk/pd/types.h"

namespace tovk {

/* Like PDXlateToExtPDFDocEnc, for text in the given encoding. A multi-byte encoding always gives UTF-16. */
int32_t PDXlateHostToPDFText(uint32_t encoding, const char* text, int32_t length, char* result, int32_t size);

/* Formats a date as "D:20050131120000+01'00'". Writes at most `size` bytes, including the terminator. */
void PDFormatDateString(const BXTimeRec& time, char* buffer, size_t size);

/* Parses a PDF date string, whose trailing fields may be missing. Returns false for any other text. */
bool PDParseDateString(std::string_view text, BXTimeRec* time);
extern "C" BXBool PDParseDateString(const char* text, BXTimeRec* time); /* C linkage, for plug-ins */

/* Gets the library's version. `rest` holds the minor version and the update number. */
void PDGetVersionNumbers(uint16_t* major, uint16_t* rest);

/* Copies a string entry of a dictionary and zero-terminates it. Returns the number of bytes copied, or the
 * string's length if `buffer` is null. */
int32_t PDDictCopyStringValue(KelObj dict, const char* key, char* buffer, int32_t size);

/* ---- Colors of annotations, bookmarks and rich text ---- */

/* Whether no component differs by more than `tolerance`. Raises if the colors' spaces differ. */
bool PDColorValueNearlyEqual(const PDColorValueRec& a, const PDColorValueRec& b, BXFixed tolerance);
/* Converts `color` to kPDDeviceGray, kPDDeviceRGB or kPDDeviceCMYK, by the formulas of the PDF standard. */
void PDColorValueConvert(PDColorValueRec& color, int16_t space);
/* Packs 8 bits per component, the first component highest. Returns -1 unless the color is gray, RGB or
 * CMYK. */
int32_t PDColorValuePack(const PDColorValueRec& color);
/* The inverse of PDColorValuePack. */
void PDColorValueUnpack(uint32_t packed, PDColorValueRec& color, int16_t space);

}  // namespace tovk
