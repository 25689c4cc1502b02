/* Text of PDF files in the host's encoding, PDF date strings, and the color values of annotations. */
#pragma once

#include <string_view>

#include "document/preferences.h"
#include "tovk/pd/preferences.h"
#include "tovk/pd/types.h"

namespace tovk {

/* As PDXlateToExtPDFDocEnc, for text of a stated encoding; always UTF-16 for a multi-byte one. */
int32_t PDXlateHostToPDFText(uint32_t encoding, const char* text, int32_t length, char* result, int32_t size);

/* "D:20050131120000+01'00'", never more than `size` bytes with the terminator. */
void PDFormatDateString(const BXTimeRec& time, char* buffer, size_t size);

/* Reads a date in that form, of which the end may be missing; false for any other text. */
bool PDParseDateString(std::string_view text, BXTimeRec* time);
extern "C" BXBool PDParseDateString(const char* text, BXTimeRec* time); /* for plug-ins */

void PDGetVersionNumbers(uint16_t* major, uint16_t* rest);

/* Copies a string of a dictionary, terminated. Returns the bytes copied; without a buffer, the length. */
int32_t PDDictCopyStringValue(KelObj dict, const char* key, char* buffer, int32_t size);

/* ---- Colors of annotations, bookmarks and rich text ---- */

bool PDColorValueNearlyEqual(const PDColorValueRec& a, const PDColorValueRec& b, BXFixed tolerance);
void PDColorValueConvert(PDColorValueRec& color, int16_t space);
/* Eight bits for each component, the first one highest; -1 for a space that is none of the three. */
int32_t PDColorValuePack(const PDColorValueRec& color);
void PDColorValueUnpack(uint32_t packed, PDColorValueRec& color, int16_t space);

}  // namespace tovk
