/* Images in separations. */
#pragma once

#include "printing/port/images/masks.h"

namespace tovk {

/* Host-based separation: writes a gray image to each plate that the image paints, and white to each that
 * it knocks out. `mask` may be null. */
void EmitSeparatedImage(PDPSPrintPortImpl& port, const PlacedImage& placed, const ImageMask* mask);

/* Writes the image with the LanguageLevel 1 operators that separation programs redefine, such as
 * `customcolorimage`. Returns false, writing nothing, if they cannot paint it. Must not be called in a
 * body. */
bool EmitSeparationImage(PDPSPrintPortImpl& port, const PlacedImage& placed);

}  // namespace tovk
