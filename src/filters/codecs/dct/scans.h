/* The scan scripts: which coefficients and bits each scan of a sequential or progressive image carries. */
#pragma once

#include "filters/codecs/dct/frame.h"

namespace tovk {

struct DCTScan {
  Vector<uint8_t> components;   /* indexes into the frame's components */
  uint8_t first = 0, last = 63; /* spectral selection (Ss, Se), in zigzag order */
  uint8_t high = 0, low = 0;    /* successive approximation (Ah, Al) */
  bool completesStep = false;   /* this scan completes a refinement of the whole image */
  uint8_t acTable = 0;          /* in a progressive image, the number of the scan's AC Huffman table */
};

/* `progression` is 0 for a sequential image, or selects a script: 1 sends the AC coefficients in two
 * bands; 2 and 3 do too, but hold back their lowest one or two bits for later scans; 4 sends them in four
 * bands. */
Vector<DCTScan> DCTScansOf(const DCTFrame& frame, int progression);

}  // namespace tovk
