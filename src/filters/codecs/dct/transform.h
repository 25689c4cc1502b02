/* The forward and inverse discrete cosine transform of 8 x 8 blocks. */
#pragma once

#include <cstddef>
#include <cstdint>

#include "filters/codecs/dct/frame.h"

namespace tovk {

/* Samples from coefficients, which are multiplied by the table first. Agrees with the common decoders to the
 * bit. */
void DCTInverseTransform(const int16_t* coefficients, const DCTQuantTable& table, uint8_t* samples,
                         size_t stride);

/* Coefficients times 8 from samples, in natural order. */
void DCTForwardTransform(const uint8_t* samples, size_t stride, float* coefficients);

}  // namespace tovk
