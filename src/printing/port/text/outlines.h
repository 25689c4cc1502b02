/* Text as paths, which needs no font in the printer. */
#pragma once

#include "platform/graphics/ports/port.h"

namespace tovk {

class PDPSPrintPortImpl;

/* Adds the outlines of the glyphs to the port's path. */
void addOutlines(PDPSPrintPortImpl& port, const graphics::TextList& texts, const graphics::Matrix& toUser);
/* Fills or strokes the glyph outlines as `mode` says. Replaces the port's current path. */
void paintOutlines(PDPSPrintPortImpl& port, const graphics::TextList& texts, graphics::Port::ShowMode mode,
                   const graphics::Matrix& toUser);

}  // namespace tovk
