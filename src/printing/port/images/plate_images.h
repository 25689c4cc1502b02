/* Images in separations. */
#pragma once

#include "printing/port/images/masks.h"

namespace tovk {

/* Where the host separates: a gray image for each plate that the image paints, and white on those that it
 * knocks out. `mask` may be null. */
void EmitSeparatedImage(PDPSPrintPortImpl& port, const PlacedImage& placed, const ImageMask* mask);

/* For a LanguageLevel 1 file that another program separates: by the operators that such programs redefine.
 * Returns false, with nothing written, for an image that those cannot paint. Not for bodies. */
bool EmitSeparationImage(PDPSPrintPortImpl& port, const PlacedImage& placed);

}  // namespace tovk
