/* Writes images as PostScript. The port calls these only with invertible matrices, and handles OPI
 * comments and trapping hints itself. */
#pragma once

namespace tovk {

class PDPSPrintPortImpl;
struct PlacedImage;

/* Writes an image. For a stencil mask, the current color must already be written. For any other image, the
 * caller must wrap the call in "q" and "Q", and must not call where color operators are forbidden. */
void EmitImage(PDPSPrintPortImpl& port, const PlacedImage& image);
/* Writes an image through `mask`, whose gray values are opacities. The caller must wrap the call in "q"
 * and "Q". */
void EmitMaskedImage(PDPSPrintPortImpl& port, const PlacedImage& image, const PlacedImage& mask);

}  // namespace tovk
