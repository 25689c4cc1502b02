/* Writes the port's current color to the printer. The color space and the values are each written only
 * when they have changed. */
#pragma once

#include <vector>

#include "platform/graphics/color_space.h"

namespace tovk {

class PDPSPrintPortImpl;
class PSOutput;

/* Writes the current color if the printer does not have it yet; call before each painting operator. Does
 * nothing where color operators are forbidden, or in a body that inherits its caller's color. */
void selectColor(PDPSPrintPortImpl& port);

/* Sets the printer's current color space to `space`, which must be one the printer supports. */
void SetColorSpaceForImage(PDPSPrintPortImpl& port, const graphics::ColorSpaceRef& space);

/* Writes the rendering intent and, if `space` is based on DeviceRGB, the black generation and undercolor
 * removal functions. `space` may be null. */
void prepareColorsOf(PDPSPrintPortImpl& port, const graphics::ColorSpace* space);
void EmitPendingBGAndUCR(PDPSPrintPortImpl& port, const graphics::ColorSpace& space);

/* A color as written in a composite (unseparated) job. Its space is never Indexed. */
struct OutputColor {
  graphics::ColorSpaceRef space;
  std::vector<float> values;
};
/* Returns the color in a space that the printer takes, and notes its inks for the DSC comments. */
OutputColor SimplifyConstantPaint(PDPSPrintPortImpl& port, graphics::ColorSpaceRef space,
                                  std::vector<float> values);
/* Writes the operands of `sc`. */
void writeColorValues(PSOutput& out, const OutputColor& color);

/* Returns the base-space color for an index of an Indexed space. An out-of-range index is clamped. */
std::vector<float> lookUpColor(const graphics::ColorSpace& indexed, float index);

}  // namespace tovk
