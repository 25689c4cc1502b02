/* Arithmetic on rows of bytes that stand for 0 to 1. These loops are where drawing spends its time, so they
 * are kept plain enough for the compiler to vectorize. */
#pragma once

#include <array>
#include <cstdint>
#include <type_traits>

namespace tovk::graphics {

/* Converts a number from 0 to 1 to the nearest byte (0 to 255). Numbers outside that range are clamped,
 * and NaN becomes 0. */
inline uint8_t byteOf(float part) {
  return static_cast<uint8_t>((part > 0 ? part < 1 ? part : 1 : 0) * 255 + 0.5f);
}
/* a * b / 255, rounded. */
inline int times(int a, int b) {
  const uint16_t v = static_cast<uint16_t>(a * b + 128);
  return static_cast<uint16_t>(v + (v >> 8)) >> 8;
}
/* Interpolates linearly from `from` to `to` by `part` / 255. */
inline uint8_t mix(int from, int to, int part) {
  const uint16_t v = static_cast<uint16_t>(from * (255 - part) + to * part + 128);
  return static_cast<uint8_t>(static_cast<uint16_t>(v + (v >> 8)) >> 8);
}
/* The opacity of two layers together. */
inline int unite(int a, int b) { return a + b - times(a, b); }

extern const std::array<uint32_t, 256> reciprocals;
/* Returns part * 255 / whole without dividing, for part <= whole. Returns 0 when both are 0. */
inline int shareOf(int part, int whole) {
  return static_cast<int>((part * reciprocals[whole] + 32768) >> 16);
}

/* Returns the number of leading bytes that equal the first one; `count` must be at least 1. */
int equalBytes(const uint8_t* bytes, int count);
inline bool allAre(uint8_t value, const uint8_t* bytes, int count) {
  return *bytes == value && equalBytes(bytes, count) == count;
}

void multiplyRow(uint8_t* row, const uint8_t* factors, int count);
void multiplyRow(uint8_t* row, int factor, int count);
void uniteRow(uint8_t* row, const uint8_t* with, int count);

/* Interpolates each of `count` pixels towards its color in `colors`, by its weight in `parts` (0 to 255). */
void mixPixels(uint8_t* pixels, const uint8_t* colors, const uint8_t* parts, int components, int count);
/* Interpolates `count` bytes towards those of `colors`, all by the weight `part` (0 to 255). */
void mixBytes(uint8_t* bytes, const uint8_t* colors, int part, int count);
void repeatPixel(uint8_t* pixels, const uint8_t* color, int components, int count);

/* Calls `work(bytes)`, passing the common pixel sizes as compile-time constants so that copying a pixel is
 * inlined. */
template <class Work>
void withPixelSize(int bytes, Work&& work) {
  switch (bytes) {
    case 1: return work(std::integral_constant<int, 1>());
    case 3: return work(std::integral_constant<int, 3>());
    case 4: return work(std::integral_constant<int, 4>());
    default: return work(bytes);
  }
}

}  // namespace tovk::graphics
