/* Which coefficients each scan of an image brings. A progressive image comes in several: first roughly, then
 * more and more exactly. */
#pragma once

#include "filters/codecs/dct/frame.h"

namespace tovk {

struct DCTScan {
  Vector<uint8_t> components;   /* their numbers in the frame */
  uint8_t first = 0, last = 63; /* coefficients, in the file's order */
  uint8_t high = 0, low = 0;    /* the bits of each that came before, and those that are still to come */
  bool completesStep = false;   /* afterwards all of the image is better than before */
};

/* `progression` is 0 for a sequential image, or one of four ways: 1 in two bands of coefficients, 2 and 3
 * also by one or two bits of each, 4 in four bands. */
Vector<DCTScan> DCTScansOf(const DCTFrame& frame, int progression);

}  // namespace tovk
