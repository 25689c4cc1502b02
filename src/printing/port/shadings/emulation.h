/* Shadings for printers that have none. Each function paints `area` of the shading's own space, which is user
 * space and the clip, and may change the color. */
#pragma once

#include "printing/port/shadings/shadings.h"

namespace tovk {

/* An axial or a radial one. */
void paintFromRamp(PDPSPrintPortImpl& port, const graphics::Shading& shading, ShadingUse use,
                   const graphics::Rect& area);
/* Any other. */
void paintAsPicture(PDPSPrintPortImpl& port, const graphics::Shading& shading, ShadingUse use,
                    const graphics::Rect& area);

}  // namespace tovk
