/* Tiling patterns and shadings as the current color. */
#pragma once

#include "platform/graphics/paints/paint.h"
#include "tovk/kel.h"

namespace tovk {

class PDPSPrintPortImpl;

/* Ends with "setpattern". Where the host separates, the written color's plate states say "painted" for all
 * plates at the call, and are to be set to what the paint does. */
void SetPatternPaint(PDPSPrintPortImpl& port, const graphics::PaintRef& paint,
                     const graphics::Matrix& toUser);

/* The dictionary of a tiling pattern of the document, with a cell that begins in the initial line style. */
void WritePatternDefinition(PDPSPrintPortImpl& port, KelObj stream);

}  // namespace tovk
