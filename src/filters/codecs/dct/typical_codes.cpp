/*
 * Builds the example Huffman tables from constants. The DC tables are written out whole, while the
 * AC tables list only their shorter codes and pass through withLongCodes, which computes the rest.
 */
#include "filters/codecs/dct/typical_codes.h"

#include <algorithm>
#include <numeric>

namespace tovk {
namespace {

/* Completes an AC table that lists only its symbols with codes shorter than 16 bits: all other symbols
 * follow in ascending order. */
DCTHuffmanSpec withLongCodes(DCTHuffmanSpec spec) {
  constexpr int longestRun = 15, largestSize = 10;
  // Leaves out the last count, that of the 16-bit codes. For luminance the others add up to 37,
  // the number of symbols listed, and the loops append the remaining 125.
  const auto shortEnd = spec.values.begin() + std::accumulate(spec.counts.begin(), spec.counts.end() - 1, 0);
  auto next = shortEnd;
  // Sizes start at 1, so the symbols 0x00 and 0xF0 are not generated and must be in the list.
  for (int run = 0; run <= longestRun; ++run)
    for (int size = 1; size <= largestSize; ++size)
      if (const auto symbol = static_cast<uint8_t>(run << 4 | size);
          std::find(spec.values.begin(), shortEnd, symbol) == shortEnd)
        *next++ = symbol;
  return spec;
}

}  // namespace

DCTHuffmanSpec DCTTypicalDCTable(bool ofChrominance) {
  // The counts left out are zero; those given add up to the 12 symbols.
  constexpr std::array<uint8_t, 16> luminance = {0, 1, 5, 1, 1, 1, 1, 1, 1};
  constexpr std::array<uint8_t, 16> chrominance = {0, 3, 1, 1, 1, 1, 1, 1, 1, 1, 1};
  return {ofChrominance ? chrominance : luminance, {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11}};
}

DCTHuffmanSpec DCTTypicalACTable(bool ofChrominance) {
  constexpr DCTHuffmanSpec luminance = {
      {0, 2, 1, 3, 3, 2, 4, 3, 5, 5, 4, 4, 0, 0, 1, 125},
      {0x01, 0x02, 0x03, 0x00, 0x04, 0x11, 0x05, 0x12, 0x21, 0x31, 0x41, 0x06, 0x13,
       0x51, 0x61, 0x07, 0x22, 0x71, 0x14, 0x32, 0x81, 0x91, 0xA1, 0x08, 0x23, 0x42,
       0xB1, 0xC1, 0x15, 0x52, 0xD1, 0xF0, 0x24, 0x33, 0x62, 0x72, 0x82}};
  constexpr DCTHuffmanSpec chrominance = {
      {0, 2, 1, 2, 4, 4, 3, 4, 7, 5, 4, 4, 0, 1, 2, 119},
      {0x00, 0x01, 0x02, 0x03, 0x11, 0x04, 0x05, 0x21, 0x31, 0x06, 0x12, 0x41, 0x51, 0x07, 0x61,
       0x71, 0x13, 0x22, 0x32, 0x81, 0x08, 0x14, 0x42, 0x91, 0xA1, 0xB1, 0xC1, 0x09, 0x23, 0x33,
       0x52, 0xF0, 0x15, 0x62, 0x72, 0xD1, 0x0A, 0x16, 0x24, 0x34, 0xE1, 0x25, 0xF1}};
  return withLongCodes(ofChrominance ? chrominance : luminance);
}

}  // namespace tovk
