/* Problems with fonts are noted on the document rather than raised: the text is still shown, with a default
 * or a substitute. So that a damaged file does not fill the list, most kinds are noted once. */
#pragma once

#include "fonts/records/font.h"

namespace tovk {

/* Notes `code` with the font's name, unless the document has had a font problem noted this way. */
void PDFontReportError(PDDoc doc, BXErrorCode code, std::string_view name);
inline void PDFontReportError(PDFont font, BXErrorCode code) {
  PDFontReportError(font->doc, code, font->name());
}

/* Notes substituteLacksCharacters once for each document, and one of the other codes once. A missing CJK font
 * or CMap gets a second note that names the language. */
void PDFontReportOnce(PDFont font, BXErrorCode code);

/* Notes noCMap, and the language that it belongs to. */
void reportMissingCMap(PDFont font);

}  // namespace tovk
