/* Spreads the colors of an image into its empty pixels. For trapping hints. */
#pragma once

#include "platform/graphics/image.h"

namespace tovk {

/* The image has one byte for each component; a pixel is empty when its first byte is 0. Empty pixels take
 * the color of the nearest filled one, up to ten pixels away. A first pass runs along rows and copies all
 * bytes of a pixel. A second pass runs along columns and copies all but the first byte, which stays 0. */
void BleedImageIntoEmptyPixels(const graphics::Image& image);
/* As above, but a pixel is empty where `mask`, one byte per pixel, is 0. The mask is modified too. */
void BleedImageIntoEmptyPixels(const graphics::Image& image, const graphics::Image& mask);

}  // namespace tovk
