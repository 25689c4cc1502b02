/* Fixed Huffman tables, for images that are written row by row. Coarser quantizers leave smaller values,
 * so the QFactor chooses among the tables. */
#pragma once

#include "filters/codecs/dct/entropy.h"

namespace tovk {

/* Four pairs of a DC and an AC table: DC at even indexes, AC at odd ones. Unused tables are empty. */
using DCTHuffmanSpecs = std::array<DCTHuffmanSpec, 8>;

/* Returns one pair of tables for luminance and one for chrominance. */
DCTHuffmanSpecs DCTChooseHuffmanSet(float qFactor);
/* The largest magnitude of an AC coefficient that the tables of DCTChooseHuffmanSet have a code for. */
int DCTLargestBuiltInAC(float qFactor);

}  // namespace tovk
