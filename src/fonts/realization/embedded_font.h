/* Realizes a font from the program that its document embeds. */
#pragma once

#include "fonts/realization/realized_font.h"

namespace tovk {

/* Fills in the font of `realized`. Returns false, with a note on the document, when the program cannot be
 * read; that is final for the PDFont. Raises bytesNotReady while it has not arrived. */
bool realizeEmbeddedProgram(PDRealizedFont& realized);

}  // namespace tovk
