#include "filters/codecs/dct/transform.h"

#include <algorithm>
#include <cstring>

#include "support/vectorized.h"

namespace tovk {
namespace {

/* The inverse transform follows Loeffler, Ligtenberg and Moschytz: eleven multiplications for eight
 * values. Constants have 13 fractional bits. Broken data may overflow, so the arithmetic is unsigned and
 * wraps. */
constexpr int fraction = 13;
constexpr int interimFraction = 2; /* the fractional bits of the values between the two passes */

constexpr uint32_t fixed(double value) {
  return static_cast<uint32_t>(static_cast<int32_t>(value * (1 << fraction) + (value < 0 ? -0.5 : 0.5)));
}

/* A row of a block. The eight columns are transformed side by side. */
using Row = uint32_t __attribute__((vector_size(32)));
using SignedRow = int32_t __attribute__((vector_size(32)));

/* Transforms each column. The constants add `fraction` fractional bits; the results are shifted right by
 * `shift`. */
template <int shift>
[[gnu::always_inline]] inline void inverse(Row (&rows)[8]) {
  const Row x0 = rows[0], x1 = rows[1], x2 = rows[2], x3 = rows[3], x4 = rows[4], x5 = rows[5], x6 = rows[6],
            x7 = rows[7];
  constexpr uint32_t half = 1u << (shift - 1);

  const Row turned = (x2 + x6) * fixed(0.541196100);
  const Row outer = turned + x2 * fixed(0.765366865), inner = turned - x6 * fixed(1.847759065);
  const Row sum = ((x0 + x4) << fraction) + half, difference = ((x0 - x4) << fraction) + half;
  const Row even[4] = {sum + outer, difference + inner, difference - inner, sum - outer};

  const Row common = (x1 + x3 + x5 + x7) * fixed(1.175875602);
  const Row a = common - (x3 + x7) * fixed(1.961570560), b = common - (x1 + x5) * fixed(0.390180644);
  const Row c = (x1 + x7) * fixed(0.899976223), d = (x3 + x5) * fixed(2.562915447);
  const Row odd[4] = {x1 * fixed(1.501321110) + b - c, x3 * fixed(3.072711026) + a - d,
                      x5 * fixed(2.053119869) + b - d, x7 * fixed(0.298631336) + a - c};

#pragma GCC unroll 4
  for (int i = 0; i < 4; ++i) {
    rows[i] = Row(SignedRow(even[i] + odd[i]) >> shift);
    rows[7 - i] = Row(SignedRow(even[i] - odd[i]) >> shift);
  }
}

/* Transposes the block by interleaving rows: first their single values, then pairs, then halves. */
[[gnu::always_inline]] inline void transpose(Row (&rows)[8]) {
  Row singles[8], pairs[8];
#pragma GCC unroll 4
  for (int i = 0; i < 8; i += 2) {
    singles[i] = __builtin_shufflevector(rows[i], rows[i + 1], 0, 8, 1, 9, 4, 12, 5, 13);
    singles[i + 1] = __builtin_shufflevector(rows[i], rows[i + 1], 2, 10, 3, 11, 6, 14, 7, 15);
  }
#pragma GCC unroll 4
  for (int i = 0; i < 4; ++i) {
    const int first = i / 2 * 4 + i % 2;
    pairs[2 * i] = __builtin_shufflevector(singles[first], singles[first + 2], 0, 1, 8, 9, 4, 5, 12, 13);
    pairs[2 * i + 1] =
        __builtin_shufflevector(singles[first], singles[first + 2], 2, 3, 10, 11, 6, 7, 14, 15);
  }
#pragma GCC unroll 4
  for (int i = 0; i < 4; ++i) {
    rows[i] = __builtin_shufflevector(pairs[i], pairs[i + 4], 0, 1, 2, 3, 8, 9, 10, 11);
    rows[i + 4] = __builtin_shufflevector(pairs[i], pairs[i + 4], 4, 5, 6, 7, 12, 13, 14, 15);
  }
}

/* The final shift also divides by 8. */
constexpr int firstShift = fraction - interimFraction, lastShift = fraction + interimFraction + 3;

/* The value of all samples of a block with only a DC coefficient, rounded as both passes would round it. */
uint8_t flatSample(uint32_t first) {
  const int32_t columns = static_cast<int32_t>((first << fraction) + (1u << (firstShift - 1))) >> firstShift;
  const int32_t rows =
      static_cast<int32_t>((static_cast<uint32_t>(columns) << fraction) + (1u << (lastShift - 1))) >>
      lastShift;
  return static_cast<uint8_t>(std::clamp(rows + 128, 0, 255));
}

}  // namespace

TOVK_VECTORIZED void DCTInverseTransform(const int16_t* coefficients, const DCTQuantTable& table,
                                         uint8_t* samples, size_t stride) {
  const int firstACs = coefficients[1] | coefficients[2] | coefficients[3];
  uint64_t words[15], otherACs = 0;
  std::memcpy(words, coefficients + 4, sizeof words);
#pragma GCC unroll 15
  for (const uint64_t word : words) otherACs |= word;
  if (firstACs == 0 && otherACs == 0) {
    const uint8_t sample = flatSample(static_cast<uint32_t>(coefficients[0]) * table[0]);
    for (size_t y = 0; y < 8; ++y) std::memset(samples + y * stride, sample, 8);
    return;
  }

  int32_t values[64];
  for (size_t i = 0; i < 64; ++i) values[i] = coefficients[i] * table[i];
  Row rows[8];
#pragma GCC unroll 8
  for (size_t y = 0; y < 8; ++y) std::memcpy(&rows[y], values + 8 * y, sizeof(Row));
  inverse<firstShift>(rows);
  transpose(rows);
  inverse<lastShift>(rows);
  transpose(rows);
#pragma GCC unroll 8
  for (size_t y = 0; y < 8; ++y) std::memcpy(values + 8 * y, &rows[y], sizeof(Row));
  uint8_t bytes[64];
  for (size_t i = 0; i < 64; ++i)
    bytes[i] = static_cast<uint8_t>(std::min(std::max(values[i] + 128, 0), 255));
#pragma GCC unroll 8
  for (size_t y = 0; y < 8; ++y) std::memcpy(samples + y * stride, bytes + 8 * y, 8);
}

/* ---- Forward ---- */

namespace {

/* The forward transform of eight values, by the method of Arai, Agui and Nakajima: five multiplications.
 * Each result is too large by its factor in `scales`, which the caller divides out, and by the square root
 * of 8, which stays. After both passes, the coefficients are 8 times too large. */
inline void forward(float* v, size_t step) {
  const float s07 = v[0] + v[7 * step], d07 = v[0] - v[7 * step], s16 = v[step] + v[6 * step],
              d16 = v[step] - v[6 * step], s25 = v[2 * step] + v[5 * step], d25 = v[2 * step] - v[5 * step],
              s34 = v[3 * step] + v[4 * step], d34 = v[3 * step] - v[4 * step];
  const float outer = s07 + s34, inner = s16 + s25, slope = s07 - s34,
              turned = (s16 - s25 + slope) * 0.707106781f;
  v[0] = outer + inner;
  v[4 * step] = outer - inner;
  v[2 * step] = slope + turned;
  v[6 * step] = slope - turned;

  const float low = d34 + d25, middle = (d25 + d16) * 0.707106781f, high = d16 + d07;
  const float shared = (low - high) * 0.382683433f;
  const float a = low * 0.541196100f + shared, b = high * 1.306562965f + shared;
  const float near = d07 + middle, far = d07 - middle;
  v[5 * step] = far + a;
  v[3 * step] = far - a;
  v[step] = near + b;
  v[7 * step] = near - b;
}

constexpr float scales[8] = {1.0f, 1.387039845f, 1.306562965f, 1.175875602f,
                             1.0f, 0.785694958f, 0.541196100f, 0.275899379f};

}  // namespace

void DCTForwardTransform(const uint8_t* samples, size_t stride, float* coefficients) {
  for (size_t y = 0; y < 8; ++y) {
    for (size_t x = 0; x < 8; ++x)
      coefficients[8 * y + x] = static_cast<float>(samples[y * stride + x]) - 128;
    forward(coefficients + 8 * y, 1);
  }
  for (size_t x = 0; x < 8; ++x) forward(coefficients + x, 8);
  for (size_t i = 0; i < 64; ++i) coefficients[i] /= scales[i / 8] * scales[i % 8];
}

}  // namespace tovk
