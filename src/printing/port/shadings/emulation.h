/* Shadings for printers that have none. Each function paints `area` of the shading's own space, which is user
 * space and the clip, and may change the color. */
#pragma once

#include "printing/port/shadings/shadings.h"

namespace tovk {

/* For axial and radial shadings. */
void paintFromRamp(PDPSPrintPortImpl& port, const graphics::Shading& shading, ShadingUse use,
                   const graphics::Rect& area);
/* For function-based and mesh shadings. */
void paintAsPicture(PDPSPrintPortImpl& port, const graphics::Shading& shading, ShadingUse use,
                    const graphics::Rect& area);

}  // namespace tovk
