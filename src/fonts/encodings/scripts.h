/* Detects a font's script (writing system), and converts the font's text to the code page of a script. */
#pragma once

#include <string_view>

#include "fonts/codes/collections.h"
#include "tovk/pd/fonts.h"

namespace tovk {

/* Returns the script for the first two letters of a lower-case language code; kScriptNone if unknown. */
int32_t ISO639ToScript(std::string_view language);

/* Returns the font's script from the first of these that determines it: character collection, encoding,
 * ToUnicode CMap, realized font, the descriptor's Lang. The result is cached. kScriptNone if unknown, or
 * if `font` is null. */
int32_t PDFontDetectScript(PDFont font);

/* C linkage: plug-ins call these through a function table. */
extern "C" {
/* Like PDFontDetectScript, but returns kScriptRoman if the script is unknown. */
int32_t PDFontGetScriptCode(PDFont font);
/* Converts a string to the code page of `script`, or for kScriptUnicode to UTF-16 in native byte order,
 * and returns the bytes written; with a null `out`, the bytes needed. Raises badParameter when the text
 * does not fit, or when a font without ToUnicode belongs to another script. */
int32_t PDFontXlateToScript(PDFont font, int32_t script, const uint8_t* codes, int32_t length, uint8_t* out,
                            int32_t size);
}

}  // namespace tovk
