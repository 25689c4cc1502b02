/* Makes the color of the port's state the printer's current color. The space is written only when it changed,
 * and the values likewise. */
#pragma once

#include <vector>

#include "platform/graphics/color_space.h"

namespace tovk {

class PDPSPrintPortImpl;
class PSOutput;

/* Before every mark that takes the current color. It does nothing where color is forbidden, and in a body
 * that has set none. */
void selectColor(PDPSPrintPortImpl& port);

/* Makes `space`, which the printer must be able to take, its current color space. */
void SetColorSpaceForImage(PDPSPrintPortImpl& port, const graphics::ColorSpaceRef& space);

/* Sends what the printer needs to render colors of the space, which may be null: the intent, and for RGB the
 * black generation and the undercolor removal. */
void prepareColorsOf(PDPSPrintPortImpl& port, const graphics::ColorSpace* space);
void EmitPendingBGAndUCR(PDPSPrintPortImpl& port, const graphics::ColorSpace& space);

/* A color as a composite job sends it. Its space is never Indexed. */
struct OutputColor {
  graphics::ColorSpaceRef space;
  std::vector<float> values;
};
OutputColor outputColorOf(PDPSPrintPortImpl& port, graphics::ColorSpaceRef space, std::vector<float> values);
/* The operands of `sc`. */
void writeColorValues(PSOutput& out, const OutputColor& color);

/* The color of an index, in the base of the Indexed space. An index outside the table is clamped. */
std::vector<float> lookUpColor(const graphics::ColorSpace& indexed, float index);

}  // namespace tovk
