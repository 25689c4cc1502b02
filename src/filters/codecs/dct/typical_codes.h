/* The Huffman tables that ITU-T T.81 gives as examples (annex K.3). Frames of motion JPEG use them without
 * storing them. */
#pragma once

#include "filters/codecs/dct/entropy.h"

namespace tovk {

DCTHuffmanSpec DCTTypicalDCTable(bool ofChrominance);
DCTHuffmanSpec DCTTypicalACTable(bool ofChrominance);

}  // namespace tovk
