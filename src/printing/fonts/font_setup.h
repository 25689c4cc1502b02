/* Gives a font that is in the printer the document's encoding, under the name by which pages select it. */
#pragma once

#include "printing/fonts/font_names.h"
#include "printing/job/controller.h"
#include "tovk/pd/font_download.h"

namespace tovk {

/* The name by which the printer is asked for a simple font. One that was to be sent may be another name for a
 * standard font, which was then left to the printer. */
ResidentName printerNameOf(PrintJob& job, PDFont font);

/* With the client's procedures around it. Components that are simple fonts are left to
 * `writeSimpleComponent`, since most are never used. */
void PSEmitFontEncoding(PrintJob& job, PDFont font);
void writeSimpleComponent(PrintJob& job, PDFont font, size_t index, const PDFontPSComponent& component);

/* What the client's `componentFontListProc` returns; none for a font that is not Type 0. */
std::span<PDFontPSComponent> componentsOf(PrintClientRec& client, PDFont font);

/* MacRomanEncoding or WinAnsiEncoding as codes and names. */
void writeEncodingList(PSOutput& out, bool winAnsi);

}  // namespace tovk
