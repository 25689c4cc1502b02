/* Converts CMYK to RGB or gray through a lookup table, several times as fast as the color engine's general
 * interpolation. CMYK images spend most of their time here.
 *
 * The table is a grid with 16 nodes along each ink. A node is computed when a color first needs it, since
 * most images use a small part of the grid. */
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <vector>

namespace tovk::color {

class InkTable {
 public:
  /* Converts one color from 16-bit CMYK to `outputs` 16-bit components. */
  using Convert = std::function<void(const uint16_t* in, uint16_t* out)>;
  /* `outputs` is 1 or 3. */
  InkTable(int outputs, Convert convert);

  /* Converts interleaved pixels with 8 bits per component. */
  void apply(const uint8_t* in, uint8_t* out, size_t pixels);

 private:
  uint32_t lookUp(const uint8_t* inks);
  uint32_t nodeAt(uint32_t index);
  uint32_t computeNode(uint32_t index);

  const int outputs_;
  const Convert convert_;
  /* The output color of each grid node, with the first component in the lowest byte. The highest byte is 0
   * until the node has been computed. */
  std::vector<uint32_t> nodes_;
};

}  // namespace tovk::color
