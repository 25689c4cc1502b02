/* Prints text whose font is a gv::Font and not a PDF font, such as the page information in the printer's
 * marks. These fonts stay defined until the end of the page. */
#pragma once

#include "printing/fonts/download_context.h"

namespace tovk {

/* Downloads the font and any glyphs not yet sent. Returns false if the text has no gv::Font, the font may
 * not be downloaded, or the client has no download context. */
bool PDFontPSDownloadTextRun(BXStm stream, const graphics::Text& text, PrintClientRec& client);

/* Selects the font and shows each glyph at its position with the PostScript procedure `paint`.
 * PDFontPSDownloadTextRun must have succeeded for this text. */
void PDFontPSShowTextRun(PSOutput& out, const graphics::Text& text, const graphics::Matrix& toUser,
                         const char* paint, const PrintClientRec& client);

/* Releases all fonts sent by PDFontPSDownloadTextRun; with `emit`, also undefines them in the printer. */
void PDFontPSReleaseTextRunFonts(BXStm stream, bool emit, PrintClientRec& client);

}  // namespace tovk
