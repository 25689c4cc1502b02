/* The size and sample layout of an image, validated once on construction. */
#pragma once

#include <cstddef>
#include <cstdint>

#include "objects/images/error_codes.h"

namespace tovk {

/* Samples are packed from the high bit down, and every row starts at a new byte. */
struct ImageGeometry {
  static constexpr int32_t maxComponents = 32;

  ImageGeometry() = default;
  /* Raises numberTooSmall for a size below 1, and badImage for a depth other than 1, 2, 4, 8 or 16, for a
   * number of components that no color space has, and for an image beyond the limits. */
  ImageGeometry(int32_t width, int32_t height, int32_t bitsPerComponent, int32_t components);

  int32_t bitsPerPixel() const { return bitsPerComponent * components; }
  /* Returns a geometry of this width and height, with `bits` per component and `count` components. Raises
   * like the constructor. */
  ImageGeometry withSamples(int32_t bits, int32_t count) const { return {width, height, bits, count}; }
  bool operator==(const ImageGeometry& other) const = default;

  int32_t width = 0;
  int32_t height = 0;
  int32_t bitsPerComponent = 0;
  int32_t components = 0;
  size_t bytesPerRow = 0;
  uint64_t dataLength = 0; /* bytes in all rows */
};

}  // namespace tovk
