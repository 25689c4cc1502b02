/* Makes the color of the port's state the printer's current color. The space is written only when it changed,
 * and the values likewise. */
#pragma once

#include <vector>

#include "platform/graphics/color_space.h"

namespace tovk {

class PDPSPrintPortImpl;

/* Before every mark that takes the current color. It does nothing where color is forbidden, and in a body
 * that has set none. */
void selectColor(PDPSPrintPortImpl& port);

/* Makes `space`, which the printer must be able to take, its current color space. */
void SetColorSpaceForImage(PDPSPrintPortImpl& port, const graphics::ColorSpaceRef& space);

/* The color of an index, in the base of the Indexed space. An index outside the table is clamped. */
std::vector<float> lookUpColor(const graphics::ColorSpace& indexed, float index);

}  // namespace tovk
