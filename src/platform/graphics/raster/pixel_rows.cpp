/*
 * Combines rows of bytes by multiplying, uniting or interpolating them, and fills rows with one
 * pixel. `mixPixels` first looks for a row whose weights are all 255, which is a plain copy, and
 * otherwise picks a loop with a fixed number of components. That check reads the first weight, so
 * `count` must be at least 1 there.
 */
#include "platform/graphics/raster/pixel_rows.h"

#include <algorithm>
#include <cstring>

#include "support/vectorized.h"

namespace tovk::graphics {
namespace {

template <int components>
TOVK_VECTORIZED void mixPixelsOf(uint8_t* __restrict pixels, const uint8_t* __restrict colors,
                                 const uint8_t* __restrict parts, int count) {
  for (int i = 0; i < count; ++i) {
#pragma GCC unroll 4
    for (int c = 0; c < components; ++c)
      pixels[i * components + c] = mix(pixels[i * components + c], colors[i * components + c], parts[i]);
  }
}

}  // namespace

// Entry i is 255 * 65536 / i, rounded. For `shareOf(64, 128)`, 64 * 130560 + 32768 shifted right
// by 16 gives 128. Entry 0 stays 0.
constexpr std::array<uint32_t, 256> reciprocals = [] {
  std::array<uint32_t, 256> table{};
  for (uint32_t i = 1; i < 256; ++i) table[i] = (255 * 65536 + i / 2) / i;
  return table;
}();

int equalBytes(const uint8_t* bytes, int count) {
  // The product repeats the first byte in all eight bytes of the word.
  const uint64_t wanted = *bytes * uint64_t{0x0101010101010101};
  int i = 0;
  for (uint64_t words[4]; i + 32 <= count; i += 32) {
    std::memcpy(words, bytes + i, sizeof words);
    // A difference only ends the fast loop; the byte loop below then finds its exact place.
    if ((words[0] ^ wanted) | (words[1] ^ wanted) | (words[2] ^ wanted) | (words[3] ^ wanted)) break;
  }
  while (i < count && bytes[i] == *bytes) ++i;
  return i;
}

TOVK_VECTORIZED void multiplyRow(uint8_t* row, const uint8_t* factors, int count) {
  for (int i = 0; i < count; ++i) row[i] = static_cast<uint8_t>(times(row[i], factors[i]));
}

TOVK_VECTORIZED void multiplyRow(uint8_t* row, int factor, int count) {
  // Multiplying by 255 would change nothing.
  if (factor == 255) return;
  for (int i = 0; i < count; ++i) row[i] = static_cast<uint8_t>(times(row[i], factor));
}

TOVK_VECTORIZED void uniteRow(uint8_t* row, const uint8_t* with, int count) {
  for (int i = 0; i < count; ++i) row[i] = static_cast<uint8_t>(unite(row[i], with[i]));
}

void mixPixels(uint8_t* pixels, const uint8_t* colors, const uint8_t* parts, int components, int count) {
  if (allAre(255, parts, count)) {
    std::memcpy(pixels, colors, static_cast<size_t>(count) * components);
    return;
  }
  switch (components) {
    case 1: return mixPixelsOf<1>(pixels, colors, parts, count);
    case 3: return mixPixelsOf<3>(pixels, colors, parts, count);
    case 4: return mixPixelsOf<4>(pixels, colors, parts, count);
    default:
      for (int i = 0; i < count * components; ++i)
        pixels[i] = mix(pixels[i], colors[i], parts[i / components]);
  }
}

TOVK_VECTORIZED void mixBytes(uint8_t* __restrict bytes, const uint8_t* __restrict colors, int part,
                              int count) {
  for (int i = 0; i < count; ++i) bytes[i] = mix(bytes[i], colors[i], part);
}

void repeatPixel(uint8_t* pixels, const uint8_t* color, int components, int count) {
  const size_t size = static_cast<size_t>(count) * components;
  // Without this, an empty row would still get one pixel written.
  if (size == 0) return;
  std::memcpy(pixels, color, components);
  // The filled part doubles each time: for five pixels of 3 bytes, the copies are 3, 6 and 3 bytes
  // long. No copy is longer than the filled part, so source and target do not overlap.
  for (size_t done = components; done < size; done *= 2)
    std::memcpy(pixels + done, pixels, std::min(done, size - done));
}

}  // namespace tovk::graphics
