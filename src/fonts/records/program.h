/* The font program that a document embeds. */
#pragma once

#include <vector>

#include "fonts/records/font.h"

namespace tovk {

/* The FontFile3, FontFile or FontFile2 entry of the font descriptor; the null object when it has none. */
KelObj fontProgramStream(PDFont font);

/* Returns the decoded program, ignoring Length1; repairFontProgram is applied to it. Raises
 * badFontProgram, a stream error, or bytesNotReady, after which the call may be repeated. */
std::vector<uint8_t> PDFontStreamProgram(KelObj stream);
/* Calls PDFontStreamProgram for the font's embedded program. If the program is damaged, adds
 * cannotExtractFont to the document's error list and raises the original error. */
std::vector<uint8_t> PDFontReadEmbeddedProgram(PDFont font);

}  // namespace tovk
