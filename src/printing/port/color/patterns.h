/* Tiling patterns and shadings as the current color. */
#pragma once

#include "platform/graphics/paints/paint.h"
#include "tovk/kel.h"

namespace tovk {

class PDPSPrintPortImpl;

/* Sets a tiling pattern or shading as the current color. For host-based separations, the caller must first
 * set all of `port.written().color.plateStates` to `painted`. This function then changes the state to
 * `unnamed` for each plate that the paint leaves untouched. */
void SetPatternPaint(PDPSPrintPortImpl& port, const graphics::PaintRef& paint,
                     const graphics::Matrix& toUser);

/* Writes the dictionary of a tiling pattern resource. Its cell starts with the default line style. */
void EmitPSDef(PDPSPrintPortImpl& port, KelObj tilingPattern);

}  // namespace tovk
