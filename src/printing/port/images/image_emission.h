/* Images as PostScript. The port calls these with matrices that have an inverse, and has dealt with OPI
 * comments and trapping hints. */
#pragma once

namespace tovk {

class PDPSPrintPortImpl;
struct PlacedImage;

/* A stencil is painted in the current color, which the printer has. Any other image stands between "q" and
 * "Q", and never comes where color is forbidden. */
void EmitImage(PDPSPrintPortImpl& port, const PlacedImage& image);
/* The mask's gray is the opacity. Between "q" and "Q" as well. */
void EmitMaskedImage(PDPSPrintPortImpl& port, const PlacedImage& image, const PlacedImage& mask);

}  // namespace tovk
