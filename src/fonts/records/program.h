/* The font program that a document embeds. */
#pragma once

#include <vector>

#include "fonts/records/font.h"

namespace tovk {

/* The FontFile3, FontFile or FontFile2 entry of the font descriptor; the null object when it has none. */
KelObj fontProgramStream(PDFont font);

/* Returns the decoded program, whatever its Length1 says; a Type 1 program gets the trailer that it lacks.
 * Raises badFontProgram, an error of the stream, or bytesNotReady, after which the call may be repeated. */
std::vector<uint8_t> readFontProgram(KelObj stream);
/* The same for the program of a font. A failure is also noted on its document. */
std::vector<uint8_t> PDFontReadEmbeddedProgram(PDFont font);

}  // namespace tovk
