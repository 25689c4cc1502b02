/* The blend functions of the PDF standard, applied to a row of pixels: either its process colors or one
 * spot ink. */
#pragma once

#include "platform/graphics/raster/composite.h"

namespace tovk::graphics {

/* Replaces the paint's colors by their blend with the backdrop, weighted by the backdrop's opacity (null:
 * opaque). For spot inks, only separable, white-preserving modes apply; all others act as Normal. */
void blendRow(BlendMode mode, bool subtractive, bool isSpot, int components, const uint8_t* backdrop,
              const uint8_t* backdropAlpha, uint8_t* paint, int count);

}  // namespace tovk::graphics
