/* The fonts of one document, each built on the first request for its dictionary. */
#pragma once

#include "fonts/records/font.h"

namespace tovk {

/* Returns the font of a dictionary. For the null object it returns the font that is made from `name` alone.
 * Raises badFont, or an error of the object layer, for a dictionary that is no font. */
PDFont PDFontTableFindOrAdd(PDDoc doc, KelObj dictionary, std::string_view name = "Helvetica");
/* Null when the dictionary has not been asked for yet. */
PDFont PDFontTableFind(PDDoc doc, KelObj dictionary);

/* By `tableIndex`; raises badParameter beyond the last font. */
PDFont PDFontTableGetFont(PDDoc doc, uint32_t index);
uint32_t PDFontTableCount(PDDoc doc);

/* The same for a handle that a client keeps: it holds the document open until it is released. Caches of the
 * document itself keep a plain PDFont. Null may be released. */
PDFont PDFontTableAcquireFont(PDDoc doc, uint32_t index);
void PDFontTableReleaseFont(PDFont font);

/* Takes name, encoding, widths and descendants from the dictionary again, after it was edited. */
void PDFontReread(PDFont font);
/* Gives the font another dictionary, and rereads it. */
void PDFontReplaceDict(PDFont font, KelObj dictionary);

/* Drops the realized font of every font of the document. */
void PDDocUnrealizeFonts(PDDoc doc);

}  // namespace tovk
