/* The forward and inverse discrete cosine transform of 8 x 8 blocks. */
#pragma once

#include <cstddef>
#include <cstdint>

#include "filters/codecs/dct/frame.h"

namespace tovk {

/* Dequantizes the coefficients by `table` and transforms them to samples. The result matches that of
 * common JPEG decoders bit for bit. */
void DCTInverseTransform(const int16_t* coefficients, const DCTQuantTable& table, uint8_t* samples,
                         size_t stride);

/* Transforms samples to coefficients, in natural order. Each coefficient comes out 8 times too large. */
void DCTForwardTransform(const uint8_t* samples, size_t stride, float* coefficients);

}  // namespace tovk
