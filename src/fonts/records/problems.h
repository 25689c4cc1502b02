/* Font problems are added to the document's error list ("noted") rather than raised: the text is still
 * shown, with a default or a substitute. Most kinds are noted only once, so that a damaged file does not
 * flood the list. */
#pragma once

#include "fonts/records/font.h"

namespace tovk {

/* Notes `code` with the font's name. Only the first call for a document has any effect. */
void PDFontReportError(PDDoc doc, BXErrorCode code, std::string_view name);
inline void PDFontReportError(PDFont font, BXErrorCode code) {
  PDFontReportError(font->doc, code, font->name());
}

/* Notes `code` with the font's name. A document gets at most two errors this way: one
 * substituteLacksCharacters, and one of any other code. If a CJK font or CMap is missing, an error that
 * names the language is added as well. */
void PDFontReportOnce(PDFont font, BXErrorCode code);

/* Notes noCMap, followed by an error that names the language support that the font needs. */
void reportMissingCMap(PDFont font);

}  // namespace tovk
