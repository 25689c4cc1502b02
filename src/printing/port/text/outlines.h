/* Text as paths, which needs no font in the printer. */
#pragma once

#include "platform/graphics/ports/port.h"

namespace tovk {

class PDPSPrintPortImpl;

/* Adds the outlines of the glyphs to the port's path. */
void addOutlines(PDPSPrintPortImpl& port, const graphics::TextList& texts, const graphics::Matrix& toUser);
/* Fills and strokes them as `mode` says, in place of any path that the port had. */
void paintOutlines(PDPSPrintPortImpl& port, const graphics::TextList& texts, graphics::Port::ShowMode mode,
                   const graphics::Matrix& toUser);

}  // namespace tovk
