/*
 * Validates the size and depth of an image before deriving its row size and total length, so that
 * the products are formed from bounded values.
 */
#include "objects/images/geometry.h"

#include <bit>

#include "objects/error_codes.h"
#include "support/errors.h"
#include "support/limits.h"

namespace tovk {

ImageGeometry::ImageGeometry(int32_t columns, int32_t rows, int32_t bits, int32_t count)
    : width(columns), height(rows), bitsPerComponent(bits), components(count) {
  require(width > 0 && height > 0 && bits > 0, err::numberTooSmall);
  require(bits <= 16 && std::has_single_bit(static_cast<uint32_t>(bits)), err::badImage);
  require(count > 0 && count <= maxComponents, err::badImage);
  // Rounds up to whole bytes: 10 columns of 3 components at 1 bit are 30 bits, hence 4 bytes. The
  // 64-bit product cannot overflow, as a pixel has at most 512 bits.
  const int64_t rowBytes = (int64_t{width} * bitsPerPixel() + 7) / 8;
  require(rowBytes <= limits::sampleRowBytes, err::badImage);
  require(static_cast<uint64_t>(int64_t{width} * height) <= limits::bitmapPixels, err::badImage);
  bytesPerRow = static_cast<size_t>(rowBytes);
  dataLength = static_cast<uint64_t>(rowBytes * height);
}

}  // namespace tovk
