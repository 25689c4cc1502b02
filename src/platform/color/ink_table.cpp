#include "platform/color/ink_table.h"

#include <algorithm>
#include <array>
#include <cstring>

namespace tovk::color {
namespace {

constexpr int nodeBits = 4, nodesPerInk = 1 << nodeBits;
constexpr int nodeStep = 255 / (nodesPerInk - 1);
constexpr int fullWeight = 256;
constexpr uint32_t computedMark = 1 << 24; /* tells a black node from one that is not computed yet */

/* For each ink value, its position in the table's grid. The low byte is the index of the node below the
 * value. The bits from 8 up are the fraction of the way to the next node, from 0 to `fullWeight`. */
constexpr auto places = [] {
  std::array<uint32_t, 256> table{};
  for (int value = 0; value < 256; ++value) {
    const int node = std::min(value / nodeStep, nodesPerInk - 2);
    table[value] = ((value - node * nodeStep) * fullWeight + nodeStep / 2) / nodeStep << 8 | node;
  }
  return table;
}();

/* Moves a node's three bytes to bits 0, 32 and 16, so that one multiplication weights them all. */
uint64_t spread(uint32_t node) { return (uint64_t{node} << 24 | node) & 0x000000FF00FF00FF; }

void order(uint32_t& larger, uint32_t& smaller) {
  const uint32_t swapped = (larger ^ smaller) & -uint32_t{larger < smaller};
  larger ^= swapped;
  smaller ^= swapped;
}

}  // namespace

InkTable::InkTable(int outputs, Convert convert)
    : outputs_(outputs), convert_(std::move(convert)), nodes_(1 << 4 * nodeBits) {}

uint32_t InkTable::computeNode(uint32_t index) {
  uint16_t in[4], out[3];
  for (int ink = 0; ink < 4; ++ink)
    in[ink] = static_cast<uint16_t>((index >> nodeBits * ink) % nodesPerInk * nodeStep * 257);
  convert_(in, out);
  uint32_t node = computedMark;
  for (int c = 0; c < outputs_; ++c) node |= (out[c] + 128u) / 257 << 8 * c;
  nodes_[index] = node;
  return node;
}

inline uint32_t InkTable::nodeAt(uint32_t index) {
  const uint32_t node = nodes_[index];
  if (node == 0) [[unlikely]]
    return computeNode(index);
  return node;
}

/* Interpolates between the five corners of the simplex that contains the color. Starts at the grid node
 * below the color and takes one step along each ink, in order of decreasing fraction. */
inline uint32_t InkTable::lookUp(const uint8_t* inks) {
  /* Each entry of `steps` describes one ink. Its high 16 bits hold the fraction of the way to the next
   * node. Its low 16 bits hold the distance to that node in `nodes_`. */
  uint32_t steps[4], index = 0;
#pragma GCC unroll 4
  for (int ink = 0; ink < 4; ++ink) {
    const uint32_t place = places[inks[ink]];
    index += (place & 0xFF) << nodeBits * ink;
    steps[ink] = place >> 8 << 16 | 1u << nodeBits * ink;
  }
  order(steps[0], steps[1]);
  order(steps[2], steps[3]);
  order(steps[0], steps[2]);
  order(steps[1], steps[3]);
  order(steps[1], steps[2]);
  uint64_t sum = fullWeight / 2 * uint64_t{0x000100010001};
  uint32_t before = fullWeight;
#pragma GCC unroll 4
  for (const uint32_t step : steps) {
    sum += spread(nodeAt(index)) * (before - (step >> 16));
    before = step >> 16;
    index += step & 0xFFFF;
  }
  sum = (sum + spread(nodeAt(index)) * before) >> 8 & 0x000000FF00FF00FF;
  return static_cast<uint32_t>(sum | sum >> 24);
}

void InkTable::apply(const uint8_t* in, uint8_t* out, size_t pixels) {
  uint32_t color = 0;
  for (size_t i = 0; i < pixels; ++i, in += 4) {
    if (i == 0 || std::memcmp(in, in - 4, 4) != 0) color = lookUp(in);
    *out++ = static_cast<uint8_t>(color);
    if (outputs_ == 1) continue;
    *out++ = static_cast<uint8_t>(color >> 8);
    *out++ = static_cast<uint8_t>(color >> 16);
  }
}

}  // namespace tovk::color
