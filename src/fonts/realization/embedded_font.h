/* Realizes a font from the program that its document embeds. */
#pragma once

#include "fonts/realization/realized_font.h"

namespace tovk {

/* Sets `realized.font` from the embedded program. If the program cannot be read, notes an error on the
 * document and returns false; the PDFont never tries again. Raises bytesNotReady if the stream's data has
 * not arrived yet. */
bool realizeEmbeddedProgram(PDRealizedFont& realized);

}  // namespace tovk
