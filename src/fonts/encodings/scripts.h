/* The script that a font writes, and its text in the host encoding of a script. */
#pragma once

#include <string_view>

#include "fonts/codes/collections.h"
#include "tovk/pd/fonts.h"

namespace tovk {

/* By the first two letters of a language code, in lower case; kScriptNone for one that is not known. */
int32_t ISO639ToScript(std::string_view language);

/* By the character collection, the encoding, the ToUnicode CMap, the realized font or the descriptor's Lang,
 * whichever tells first. Determined once; kScriptNone when none tells, and for null. */
int32_t PDFontDetectScript(PDFont font);

/* Plug-ins reach these through a table, so they have C linkage. */
extern "C" {
/* The same with kScriptRoman for none. */
int32_t PDFontGetScriptCode(PDFont font);
/* Translates a string into the host encoding of `script`, or for kScriptUnicode into UTF-16 in the machine's
 * byte order, and returns the bytes written; with a null `out`, the bytes needed. Raises badParameter when
 * the text does not fit, or when a font without ToUnicode belongs to another script. */
int32_t PDFontXlateToScript(PDFont font, int32_t script, const uint8_t* codes, int32_t length, uint8_t* out,
                            int32_t size);
}

}  // namespace tovk
