/* Shading emulation for printers below LanguageLevel 3. The caller must have made user space equal to the
 * shading's coordinate space, and clipped to `area`, which is in that space. Each function paints `area`,
 * and may change the current color. */
#pragma once

#include "printing/port/shadings/shadings.h"

namespace tovk {

/* Paints an axial or radial shading from a color ramp. */
void paintFromRamp(PDPSPrintPortImpl& port, const graphics::Shading& shading, ShadingUse use,
                   const graphics::Rect& area);
/* Paints a shading of any type as an image. */
void paintAsPicture(PDPSPrintPortImpl& port, const graphics::Shading& shading, ShadingUse use,
                    const graphics::Rect& area);

}  // namespace tovk
