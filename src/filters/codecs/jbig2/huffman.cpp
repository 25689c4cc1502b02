/*
 * Builds Huffman tables from lines and decodes values with them. Standard tables, code table
 * segments and bare lists of code lengths all go through the constructor of JBIG2HuffTable, which
 * derives the codes from the prefix lengths and the order of the lines. Decoding first finds the
 * line for a code, then reads the line's range bits to get the value. JBIG2HuffTableSelect hands
 * out standard or custom tables, and depends on being called in the order in which a segment uses
 * its custom ones.
 */
#include "filters/codecs/jbig2/huffman.h"

#include <algorithm>

namespace tovk {

namespace {

using Line = JBIG2HuffLine;

// Covers `low` and the values under it: with low = -257, an offset of 3 means -260.
constexpr Line below(uint8_t prefix, int32_t low) { return {prefix, 32, low, Line::below}; }
constexpr Line outOfBand(uint8_t prefix) { return {prefix, 0, 0, Line::outOfBand}; }

// The order of the lines matters, as it settles which of two codes of equal length comes first.
// Here the codes are 0, 10, 110 and 111, and the first line covers 0 to 15.
constexpr Line b1[] = {{1, 4, 0}, {2, 8, 16}, {3, 16, 272}, {3, 32, 65808}};
constexpr Line b2[] = {{1, 0, 0}, {2, 0, 1}, {3, 0, 2}, {4, 3, 3}, {5, 6, 11}, {6, 32, 75}, outOfBand(6)};
// Lines go by value rather than by code length, with the open-ended ranges and out of band last.
// The two lines of length 8 thus get 11111110 for -256 to -1, and 11111111 for -257 and below.
constexpr Line b3[] = {{8, 8, -256}, {1, 0, 0},      {2, 0, 1},   {3, 0, 2},   {4, 3, 3},
                       {5, 6, 11},   below(8, -257), {7, 32, 75}, outOfBand(6)};
constexpr Line b4[] = {{1, 0, 1}, {2, 0, 2}, {3, 0, 3}, {4, 3, 4}, {5, 6, 12}, {5, 32, 76}};
constexpr Line b5[] = {{7, 8, -255}, {1, 0, 1},  {2, 0, 2},      {3, 0, 3},
                       {4, 3, 4},    {5, 6, 12}, below(7, -256), {6, 32, 76}};
constexpr Line b6[] = {{5, 10, -2048}, {4, 9, -1024}, {4, 8, -512},    {4, 7, -256}, {5, 6, -128},
                       {5, 5, -64},    {4, 5, -32},   {2, 7, 0},       {3, 7, 128},  {3, 8, 256},
                       {4, 9, 512},    {4, 10, 1024}, below(6, -2049), {6, 32, 2048}};
constexpr Line b7[] = {{4, 9, -1024}, {3, 8, -512}, {4, 7, -256},  {5, 6, -128},    {5, 5, -64},
                       {4, 5, -32},   {4, 5, 0},    {5, 5, 32},    {5, 6, 64},      {4, 7, 128},
                       {3, 8, 256},   {3, 9, 512},  {3, 10, 1024}, below(5, -1025), {5, 32, 2048}};
constexpr Line b8[] = {{8, 3, -15},   {9, 1, -7},    {8, 1, -5},  {9, 0, -3},  {7, 0, -2},  {4, 0, -1},
                       {2, 1, 0},     {5, 0, 2},     {6, 0, 3},   {3, 4, 4},   {6, 1, 20},  {4, 4, 22},
                       {4, 5, 38},    {5, 6, 70},    {5, 7, 134}, {6, 7, 262}, {7, 8, 390}, {6, 10, 646},
                       below(9, -16), {9, 32, 1670}, outOfBand(2)};
constexpr Line b9[] = {{8, 4, -31},   {9, 2, -15},   {8, 2, -11},   {9, 1, -7},  {7, 1, -5},  {4, 1, -3},
                       {3, 1, -1},    {3, 1, 1},     {5, 1, 3},     {6, 1, 5},   {3, 5, 7},   {6, 2, 39},
                       {4, 5, 43},    {4, 6, 75},    {5, 7, 139},   {5, 8, 267}, {6, 8, 523}, {7, 9, 779},
                       {6, 11, 1291}, below(9, -32), {9, 32, 3339}, outOfBand(2)};
constexpr Line b10[] = {{7, 4, -21},   {8, 0, -5},    {7, 0, -4},  {5, 0, -3},  {2, 2, -2},    {5, 0, 2},
                        {6, 0, 3},     {7, 0, 4},     {8, 0, 5},   {2, 6, 6},   {5, 5, 70},    {6, 5, 102},
                        {6, 6, 134},   {6, 7, 198},   {6, 8, 326}, {6, 9, 582}, {6, 10, 1094}, {7, 11, 2118},
                        below(8, -22), {8, 32, 4166}, outOfBand(2)};
constexpr Line b11[] = {{1, 0, 1},  {2, 1, 2},  {4, 0, 4},  {4, 1, 5},  {5, 1, 7},  {5, 2, 9},   {6, 2, 13},
                        {7, 2, 17}, {7, 3, 21}, {7, 4, 29}, {7, 5, 45}, {7, 6, 77}, {7, 32, 141}};
constexpr Line b12[] = {{1, 0, 1},  {2, 0, 2},  {3, 1, 3},  {5, 0, 5},  {5, 1, 6},  {6, 1, 8},  {7, 0, 10},
                        {7, 1, 11}, {7, 2, 13}, {7, 3, 17}, {7, 4, 25}, {8, 5, 41}, {8, 32, 73}};
constexpr Line b13[] = {{1, 0, 1},  {3, 0, 2},  {4, 0, 3},  {5, 0, 4},  {4, 1, 5},  {3, 3, 7},   {6, 1, 15},
                        {6, 2, 17}, {6, 3, 21}, {6, 4, 29}, {6, 5, 45}, {7, 6, 77}, {7, 32, 141}};
// Has no open-ended lines: the five codes use up the code space and stand for -2 to 2 alone.
constexpr Line b14[] = {{3, 0, -2}, {3, 0, -1}, {1, 0, 0}, {3, 0, 1}, {3, 0, 2}};
constexpr Line b15[] = {{7, 4, -24}, {6, 2, -8}, {5, 1, -4}, {4, 0, -2}, {3, 0, -1},    {1, 0, 0},  {3, 0, 1},
                        {4, 0, 2},   {5, 1, 3},  {6, 2, 5},  {7, 4, 9},  below(7, -25), {7, 32, 25}};

}  // namespace

/* Assigns canonical codes: by length, and in the order of the lines within a length. An oversubscribed
 * table is refused. */
JBIG2HuffTable::JBIG2HuffTable(std::span<const JBIG2HuffLine> lines) {
  for (const Line& line : lines) {
    // The length is used as an index into counts_, and custom tables can state lengths up to 255.
    require(line.prefixLength < counts_.size(), JBIG2Error::damaged);
    // A line without a code must not enter lines_, or it would shift the positions that decoding
    // computes from counts_.
    if (line.prefixLength > 0) lines_.push_back(line);
  }
  // The sort must be stable, since lines of equal length receive their codes in the given order.
  std::stable_sort(lines_.begin(), lines_.end(),
                   [](const Line& a, const Line& b) { return a.prefixLength < b.prefixLength; });
  for (const Line& line : lines_) ++counts_[line.prefixLength];
  uint64_t next = 0;
  for (size_t length = 1; length < counts_.size(); ++length) {
    // `next` is the number of codes of this length that are taken or have a shorter code as
    // prefix. Lengths 1, 2, 2 give 1 and then 4 of 4, which fits; 1, 1, 1 give 3 of 2 and are
    // refused. Incomplete tables are accepted, and their unassigned codes fail in decoding.
    next = next * 2 + counts_[length];
    require(next <= uint64_t{1} << length, JBIG2Error::damaged);
  }
}

// `first` is the first code of the current length, and `line` the index of its line. Since `code`
// is at least `first`, the unsigned difference can't wrap. With table b1, the bits 110 miss at
// length 1 (1 - 0 is not below 1) and at length 2 (3 - 2 likewise); at length 3, 6 - 6 = 0 gives
// lines_[2], the line from 272 on.
const JBIG2HuffLine& JBIG2HuffTable::JBIG2HuffDecodeSymbol(JBIG2ByteReader& in) const {
  uint64_t code = 0, first = 0;
  size_t line = 0;
  for (size_t length = 1; length < counts_.size() && line < lines_.size(); ++length) {
    code = code << 1 | in.bits(1);
    first <<= 1;
    if (code - first < counts_[length]) return lines_[line + (code - first)];
    first += counts_[length];
    line += counts_[length];
  }
  throw JBIG2Error::damaged;
}

std::optional<int32_t> JBIG2HuffTable::JBIG2HuffDecodeValue(JBIG2ByteReader& in) const {
  const Line& line = JBIG2HuffDecodeSymbol(in);
  // Must come before the value is formed, because an out-of-band line has no value and its `low`
  // means nothing.
  if (line.kind == Line::outOfBand) return std::nullopt;
  int64_t distance = in.bits(line.rangeLength);
  // Computed in 64 bits, as 32 range bits can lead beyond int32_t. In table b1, the code 10 and
  // then 00000101 give 16 + 5 = 21.
  int64_t value = line.low + (line.kind == Line::below ? -distance : distance);
  require(value >= INT32_MIN && value <= INT32_MAX, JBIG2Error::damaged);
  return static_cast<int32_t>(value);
}

// `number` must be from 1 to 15; it isn't checked.
const JBIG2HuffTable& JBIG2StdTable(int number) {
  // Built at the first call and deliberately not freed, so that references to the tables stay
  // valid until the program ends.
  static const auto* tables = new JBIG2HuffTable[15]{
      JBIG2HuffTable(b1),  JBIG2HuffTable(b2),  JBIG2HuffTable(b3),  JBIG2HuffTable(b4),
      JBIG2HuffTable(b5),  JBIG2HuffTable(b6),  JBIG2HuffTable(b7),  JBIG2HuffTable(b8),
      JBIG2HuffTable(b9),  JBIG2HuffTable(b10), JBIG2HuffTable(b11), JBIG2HuffTable(b12),
      JBIG2HuffTable(b13), JBIG2HuffTable(b14), JBIG2HuffTable(b15)};
  return tables[number - 1];
}

JBIG2HuffTable JBIG2DecodeTablesSegment(JBIG2Budget& budget, std::span<const uint8_t> data) {
  JBIG2ByteReader in(data);
  uint32_t flags = in.number(1);
  // These are the sizes of the two length fields in each line, from 1 to 8 bits.
  const int prefixBits = static_cast<int>(flags >> 1 & 7) + 1,
            rangeBits = static_cast<int>(flags >> 4 & 7) + 1;
  const int32_t low = static_cast<int32_t>(in.number(4)), high = static_cast<int32_t>(in.number(4));
  Vector<Line> lines;
  auto prefix = [&] { return static_cast<uint8_t>(in.bits(prefixBits)); };
  // Kept in 64 bits, since a range length of 32 takes it past int32_t. If `low` isn't below
  // `high`, no ordinary lines are read.
  int64_t next = low;
  while (next < high) {
    uint8_t prefixLength = prefix(), rangeLength = static_cast<uint8_t>(in.bits(rangeBits));
    // Longer ranges, up to 255 by the field size, would make the shift below undefined.
    require(rangeLength <= 32, JBIG2Error::damaged);
    // With range lengths of 0 each line covers a single value, so the number of lines is limited
    // by the budget.
    budget.spendRecord();
    lines.push_back({prefixLength, rangeLength, static_cast<int32_t>(next)});
    next += int64_t{1} << rangeLength;
  }
  // The lower range starts at low - 1, except that INT32_MIN stays as it is to avoid overflow. The
  // remaining prefix lengths are read in the order lower, upper, out of band.
  lines.push_back(below(prefix(), static_cast<int32_t>(low - (low > INT32_MIN))));
  lines.push_back({prefix(), 32, high});
  if (flags & 1) lines.push_back(outOfBand(prefix()));
  return JBIG2HuffTable(lines);
}

JBIG2HuffTable JBIG2HuffTableFromLengths(std::span<const uint8_t> lengths) {
  Vector<Line> lines;
  // The index becomes the value, also past entries of length 0, which get no code. Lengths 2, 0,
  // 1, 2 give the code 0 to number 2, 10 to number 0 and 11 to number 3.
  for (size_t i = 0; i < lengths.size(); ++i) lines.push_back({lengths[i], 0, static_cast<int32_t>(i)});
  return JBIG2HuffTable(lines);
}

const JBIG2HuffTable* JBIG2HuffTableSelect::operator()(uint32_t selector,
                                                       std::initializer_list<int> standard) {
  if (selector < standard.size()) return &JBIG2StdTable(standard.begin()[selector]);
  // Selector 3 asks for a custom table; where there is one standard choice, the flag is a single
  // bit and 1 asks for it. With two standard tables, selector 2 is refused.
  require((selector == 3 || standard.size() == 1) && next_ < custom_.size(), JBIG2Error::missingTable);
  // Each custom table is used up by one call, so the calls must follow the order of the
  // references.
  return custom_[next_++];
}

}  // namespace tovk
