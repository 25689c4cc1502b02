/* Text that comes with a font of the font layer and not with one of the document, as the page information
 * among the printer's marks does. Its fonts last until the page ends. */
#pragma once

#include "printing/fonts/download_context.h"

namespace tovk {

/* Sends the font and the glyphs that the printer lacks. Returns false when the text has no such font, when
 * that may not be downloaded, and for a client without a download context. */
bool PDFontPSDownloadTextRun(BXStm stream, const graphics::Text& text, PrintClientRec& client);

/* After that: selects the font, and shows each glyph at its place with the procedure `paint`. */
void PDFontPSShowTextRun(PSOutput& out, const graphics::Text& text, const graphics::Matrix& toUser,
                         const char* paint, const PrintClientRec& client);

/* Forgets all their fonts, and with `emit` undefines them. */
void PDFontPSReleaseTextRunFonts(BXStm stream, bool emit, PrintClientRec& client);

}  // namespace tovk
