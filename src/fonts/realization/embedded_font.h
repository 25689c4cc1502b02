/* Realizes a font from the program that its document embeds. */
#pragma once

#include "fonts/realization/realized_font.h"

namespace tovk {

/* Sets `realized.font` from the embedded program. If the program cannot be read, adds an error to the
 * document's error list and returns false; the program is never tried again for this PDFont. Raises
 * bytesNotReady if the stream's data has not arrived yet. */
bool realizeEmbeddedProgram(PDRealizedFont& realized);

}  // namespace tovk
