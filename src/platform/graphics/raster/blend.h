/* The blend functions of the PDF standard on rows of one plane. */
#pragma once

#include "platform/graphics/raster/composite.h"

namespace tovk::graphics {

/* Replaces the colors of the paint by what they become over the backdrop, by as much as the backdrop is
 * opaque (null: fully). Spot inks know only the modes that act on each ink alone and leave white white; all
 * others are Normal for them. */
void blendRow(BlendMode mode, bool subtractive, bool isSpot, int components, const uint8_t* backdrop,
              const uint8_t* backdropAlpha, uint8_t* paint, int count);

}  // namespace tovk::graphics
