/* The fonts of one document, each built on the first request for its dictionary. */
#pragma once

#include "fonts/records/font.h"

namespace tovk {

/* Returns the font of a dictionary, creating it on first use. For the null object, returns a font made
 * from `name` alone. Raises badFont, or the error of reading a PDF object, for an invalid font dictionary. */
PDFont PDFontTableFindOrAdd(PDDoc doc, KelObj dictionary, std::string_view name = "Helvetica");
/* Returns null if no font has been created for the dictionary yet. */
PDFont PDFontTableFind(PDDoc doc, KelObj dictionary);

/* Returns the font with that `tableIndex`; raises badParameter if `index` is out of range. */
PDFont PDFontTableGetFont(PDDoc doc, uint32_t index);
uint32_t PDFontTableCount(PDDoc doc);

/* Like PDFontTableGetFont, but keeps the document open until PDFontTableReleaseFont, which accepts null.
 * Meant for handles given to clients; the document's own caches store a plain PDFont. */
PDFont PDFontTableAcquireFont(PDDoc doc, uint32_t index);
void PDFontTableReleaseFont(PDFont font);

/* Rereads the name, encoding, widths and descendants after the font dictionary was edited. */
void PDFontReread(PDFont font);
/* Gives the font another dictionary, and rereads it. */
void PDFontReplaceDict(PDFont font, KelObj dictionary);

/* Drops the realized font of every font of the document. Call this after adding or changing font programs. */
void PDDocUnrealizeFonts(PDDoc doc);

}  // namespace tovk
