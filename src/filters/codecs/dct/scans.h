/* The scan scripts: which coefficients and bits each scan of a sequential or progressive image carries. */
#pragma once

#include "filters/codecs/dct/frame.h"

namespace tovk {

struct DCTScan {
  Vector<uint8_t> components;   /* their numbers in the frame */
  uint8_t first = 0, last = 63; /* spectral selection (Ss, Se), in zigzag order */
  uint8_t high = 0, low = 0;    /* successive approximation (Ah, Al) */
  bool completesStep = false;   /* it completes a refinement of the whole image */
};

/* `progression` is 0 for a sequential image, or one of four ways: 1 in two bands of coefficients, 2 and 3
 * also by one or two bits of each, 4 in four bands. */
Vector<DCTScan> DCTScansOf(const DCTFrame& frame, int progression);

}  // namespace tovk
