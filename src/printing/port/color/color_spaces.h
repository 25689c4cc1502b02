/* Color spaces as PostScript, and the choice of the space in which a color is sent. */
#pragma once

#include "platform/graphics/color_space.h"

namespace tovk {

class PDPSPrintPortImpl;

struct OutputColorSpace {
  bool convert = false;               /* values must go to convSpace */
  graphics::ColorSpaceRef writeSpace; /* what the printer is told that they are */
  graphics::ColorSpaceRef convSpace;
};

OutputColorSpace ChooseOutputColorSpace(PDPSPrintPortImpl& port, const graphics::ColorSpaceRef& space);

/* Leaves the space, one that ChooseOutputColorSpace returned, on the operand stack. */
void WriteColorSpace(PDPSPrintPortImpl& port, const graphics::ColorSpaceRef& space);

}  // namespace tovk
