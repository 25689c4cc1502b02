/*
 * Builds JPEG Huffman table specs from constant code counts and short symbol lists. A QFactor is
 * mapped to the even index of a table pair, and the odd index after it gives the chrominance
 * table. DC symbols are copied as stored, while the tail of an AC list is generated by a rule. The
 * reported AC limit comes from the same index mapping, so it stays in step with the chosen tables.
 */
#include "filters/codecs/dct/built_in_codes.h"

#include <algorithm>

namespace tovk {
namespace {

/* The tables at even indexes are for luminance, those at odd indexes for chrominance. */
struct BuiltInTable {
  std::array<uint8_t, 16> counts;   /* the number of codes of each length, 1 to 16 */
  std::array<uint8_t, 16> frequent; /* the symbols with the shortest codes; a DC table has only 12 */
};

// The counts of each row sum to 12, one code for each DC size 0 to 11, so the four zeros that pad
// `frequent` belong to no code.
constexpr BuiltInTable dcTables[8] = {
    {{0, 3, 1, 1, 1, 1, 1, 1, 1, 1, 1, 0, 0, 0, 0, 0}, {1, 0, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11}},
    {{1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 0, 0, 0, 0}, {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11}},
    {{0, 1, 5, 1, 1, 1, 1, 1, 1, 0, 0, 0, 0, 0, 0, 0}, {3, 0, 1, 2, 4, 5, 6, 7, 8, 9, 10, 11}},
    {{0, 1, 5, 1, 1, 1, 1, 1, 1, 0, 0, 0, 0, 0, 0, 0}, {1, 0, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11}},
    {{0, 0, 7, 1, 1, 1, 1, 1, 0, 0, 0, 0, 0, 0, 0, 0}, {4, 5, 3, 2, 6, 1, 0, 7, 8, 9, 10, 11}},
    {{0, 2, 2, 3, 1, 1, 1, 1, 1, 0, 0, 0, 0, 0, 0, 0}, {1, 0, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11}},
    {{0, 0, 6, 2, 3, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}, {7, 8, 6, 5, 4, 9, 3, 10, 2, 1, 0, 11}},
    {{0, 0, 6, 3, 1, 1, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0}, {6, 5, 4, 3, 7, 2, 8, 1, 9, 0, 10, 11}},
};

// The counts of a row must sum to the number of symbols acSpec writes, 16 * largestSize + 2: 98
// for rows 0 and 1, 114 for rows 2 and 3, 162 for the rest. Changing a count or a size limit alone
// breaks this.
constexpr BuiltInTable acTables[10] = {
    {{0, 2, 2, 1, 3, 2, 3, 4, 7, 6, 3, 3, 6, 2, 1, 53},
     {0x01, 0x00, 0x02, 0x11, 0x03, 0x21, 0x12, 0x31, 0x04, 0x41, 0x51, 0x22, 0x13, 0x61, 0x71, 0x32}},
    {{0, 2, 2, 0, 5, 1, 6, 6, 1, 3, 1, 3, 5, 2, 2, 59},
     {0x00, 0x01, 0x11, 0x02, 0x21, 0x03, 0x31, 0x41, 0x12, 0x51, 0x61, 0x71, 0x81, 0x91, 0x22, 0x13}},
    {{0, 1, 4, 1, 3, 2, 4, 2, 5, 7, 6, 8, 5, 3, 12, 51},
     {0x01, 0x00, 0x02, 0x11, 0x03, 0x04, 0x21, 0x12, 0x31, 0x05, 0x41, 0x51, 0x61, 0x13, 0x22, 0x71}},
    {{0, 2, 2, 1, 2, 4, 4, 3, 4, 5, 6, 7, 7, 6, 2, 59},
     {0x01, 0x00, 0x02, 0x11, 0x03, 0x21, 0x31, 0x12, 0x04, 0x41, 0x51, 0x61, 0x71, 0x22, 0x13, 0x05}},
    {{0, 2, 1, 3, 3, 2, 4, 2, 6, 7, 3, 4, 2, 6, 2, 115},
     {0x01, 0x02, 0x03, 0x11, 0x04, 0x00, 0x05, 0x21, 0x12, 0x31, 0x41, 0x51, 0x06, 0x13, 0x61, 0x22}},
    {{0, 2, 2, 1, 2, 3, 5, 5, 4, 5, 6, 4, 8, 3, 3, 109},
     {0x01, 0x00, 0x02, 0x11, 0x03, 0x04, 0x21, 0x12, 0x31, 0x41, 0x05, 0x51, 0x13, 0x61, 0x22, 0x06}},
    {{0, 2, 1, 2, 5, 2, 3, 4, 6, 6, 5, 5, 1, 3, 6, 111},
     {0x01, 0x02, 0x03, 0x04, 0x11, 0x05, 0x06, 0x21, 0x12, 0x00, 0x07, 0x31, 0x41, 0x13, 0x08, 0x51}},
    {{0, 1, 3, 2, 3, 4, 7, 6, 3, 4, 3, 6, 7, 7, 1, 105},
     {0x01, 0x02, 0x03, 0x11, 0x00, 0x04, 0x21, 0x05, 0x12, 0x31, 0x06, 0x41, 0xF0, 0x51, 0x61, 0x07}},
    {{0, 2, 1, 3, 4, 1, 3, 3, 2, 3, 3, 3, 2, 6, 9, 117},
     {0x01, 0x02, 0x03, 0x04, 0x11, 0x05, 0x12, 0x06, 0x21, 0x07, 0x13, 0x22, 0x00, 0x08, 0x31, 0x14}},
    {{0, 2, 1, 3, 2, 4, 4, 3, 5, 4, 4, 4, 6, 6, 5, 109},
     {0x01, 0x02, 0x03, 0x11, 0x04, 0x21, 0x12, 0x05, 0x31, 0x06, 0x00, 0x22, 0x13, 0x41, 0x51, 0x07}},
};

size_t firstDCTable(float qFactor) {
  return qFactor < 0.125f ? 6 : qFactor < 0.75f ? 4 : qFactor < 1.453125f ? 2 : 0;
}
// Below 0.03125 the AC index is 8, a pair that DC lacks, so the two indexes can differ: 0.02 gives
// DC 6 but AC 8.
size_t firstACTable(float qFactor) { return qFactor < 0.03125f ? 8 : firstDCTable(qFactor); }
// Both tables of a pair get the same limit.
int largestSize(size_t acTable) { return acTable < 2 ? 6 : acTable < 4 ? 7 : 10; }

DCTHuffmanSpec dcSpec(size_t number) {
  DCTHuffmanSpec spec{dcTables[number].counts};
  std::ranges::copy(dcTables[number].frequent, spec.values.begin());
  return spec;
}

/* Returns the built-in AC table `number`: its `frequent` symbols, followed by all other symbols, those
 * with short runs and small sizes first. */
DCTHuffmanSpec acSpec(size_t number) {
  constexpr uint8_t endOfBlock = 0x00, sixteenZeros = 0xF0;
  const auto& frequent = acTables[number].frequent;
  DCTHuffmanSpec spec{acTables[number].counts};
  auto next = std::ranges::copy(frequent, spec.values.begin()).out;
  // Skips symbols already copied from `frequent`, since a symbol listed twice would push the list
  // past its counts.
  const auto add = [&](int value) {
    if (std::ranges::find(frequent, value) == frequent.end()) *next++ = static_cast<uint8_t>(value);
  };
  add(endOfBlock);
  // Rarity is run + 3 * size, so 0x11 (4) precedes 0x02 (6). The bound 45 is run 15 with size 10.
  for (int rarity = 1; rarity <= 15 + 3 * 10; ++rarity) {
    for (int size = 1; size <= largestSize(number); ++size) {
      const int run = rarity - 3 * size;
      if (run >= 0 && run <= 15) add(run << 4 | size);
    }
    if (rarity == 16) add(sixteenZeros);
  }
  return spec;
}

}  // namespace

DCTHuffmanSpecs DCTChooseHuffmanSet(float qFactor) {
  const size_t dc = firstDCTable(qFactor), ac = firstACTable(qFactor);
  // Luminance comes first; the remaining four specs stay empty.
  return {dcSpec(dc), acSpec(ac), dcSpec(dc + 1), acSpec(ac + 1)};
}

// A size of n bits reaches magnitude 2^n - 1: QFactor 1.0 picks AC table 2, size 7, hence 127.
int DCTLargestBuiltInAC(float qFactor) { return (1 << largestSize(firstACTable(qFactor))) - 1; }

}  // namespace tovk
