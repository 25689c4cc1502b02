/* Re-encodes a PostScript font with the PDF font's encoding, and defines it under the name that pages
 * select. */
#pragma once

#include "printing/fonts/font_names.h"
#include "printing/job/print_job.h"
#include "tovk/pd/font_download.h"

namespace tovk {

/* Returns the name under which a simple font is requested from the printer. If the font is an alias of a
 * standard font and standard fonts are never downloaded, returns the standard font's name. */
ResidentName printerNameOf(PrintJob& job, PDFont font);

/* Writes the re-encoding, between calls of the client's `encodingBeginProc` and `encodingEndProc`. A Type
 * 0 font may be represented by several PostScript fonts, its "components". Components that are simple
 * fonts are not written here, since most are never used; `writeSimpleComponent` writes one on demand. */
void PSEmitFontEncoding(PrintJob& job, PDFont font);
void writeSimpleComponent(PrintJob& job, PDFont font, size_t index, const PDFontPSComponent& component);

/* Returns the list from the client's `componentFontListProc`; empty unless the font is Type 0. */
std::span<PDFontPSComponent> componentsOf(PrintClientRec& client, PDFont font);

/* Writes MacRomanEncoding or WinAnsiEncoding in the form of a Differences array. */
void writeEncodingList(PSOutput& out, bool winAnsi);

}  // namespace tovk
