/* Fixed Huffman tables, for images that are written as their rows come. Coarser quantizers leave smaller
 * values, so the QFactor chooses among them. */
#pragma once

#include "filters/codecs/dct/entropy.h"

namespace tovk {

/* DC and AC table of the first pair, then of the second one, and so on. Unused ones are empty. */
using DCTHuffmanSpecs = std::array<DCTHuffmanSpec, 8>;

/* A pair for luminance and one for chrominance. */
DCTHuffmanSpecs DCTChooseHuffmanSet(float qFactor);
/* The largest magnitude of an AC coefficient that those tables have a code for. */
int DCTLargestBuiltInAC(float qFactor);

}  // namespace tovk
