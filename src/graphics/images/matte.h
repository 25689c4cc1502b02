/* Images whose soft mask has a Matte entry. Their colors are "preblended": each was mixed with the matte
 * color according to its opacity. That mixing has to be undone before the image is painted.
 *
 * In both functions `colors` and `opacities` must have the same bounds, and `matte` is the matte color. */
#pragma once

#include "frame/bindings/qel.h"

namespace tovk {

/* For an image in a gray, RGB, CMYK or Lab space. Returns an image that carries the opacity in each pixel;
 * the graphics layer removes the matte when it paints that image. */
CQELImage withOpacityAndMatte(const CQELImage& colors, const CQELImage& opacities, std::vector<float> matte);

/* For the other spaces, whose pixels cannot carry an opacity. Returns the colors with the matte removed; the
 * soft mask must still be applied to them. For an Indexed image, `matte` and the result are in the base
 * space. */
CQELImage withoutMatte(const CQELImage& colors, const CQELImage& opacities, std::vector<float> matte);

}  // namespace tovk
