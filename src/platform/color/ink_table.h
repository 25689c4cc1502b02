/* Converts CMYK to RGB or gray through a lookup table, several times as fast as the color engine's general
 * interpolation. CMYK images spend most of their time here. */
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <vector>

namespace tovk::color {

class InkTable {
 public:
  /* Converts `pixels` colors from 16-bit CMYK to `outputs` 16-bit components. */
  using Convert = std::function<void(const uint16_t* in, uint16_t* out, size_t pixels)>;
  /* `outputs` is 1 or 3. */
  InkTable(int outputs, const Convert& convert);

  /* Converts interleaved pixels with 8 bits per component. */
  void apply(const uint8_t* in, uint8_t* out, size_t pixels) const;

 private:
  uint32_t lookUp(const uint8_t* inks) const;

  const int outputs_;
  std::vector<uint32_t> nodes_; /* one output color per grid node; first component in the lowest byte */
};

}  // namespace tovk::color
