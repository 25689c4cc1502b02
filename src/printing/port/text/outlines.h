/* Text as paths, which needs no font in the printer. Glyphs outside the clip are left out. */
#pragma once

#include "platform/graphics/ports/port.h"

namespace tovk {

class PDPSPrintPortImpl;

/* Adds the outlines of the glyphs to the port's path. Returns whether any glyph has an outline. */
bool addOutlines(PDPSPrintPortImpl& port, const graphics::TextList& texts);
/* Fills or strokes the glyph outlines as `mode` says. Replaces the port's current path. */
void paintOutlines(PDPSPrintPortImpl& port, const graphics::Text& text, graphics::Port::ShowMode mode,
                   const graphics::Matrix& toUser);

}  // namespace tovk
