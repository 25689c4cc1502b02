#include "filters/codecs/dct/transform.h"

#include <algorithm>

namespace tovk {
namespace {

/* The inverse follows Loeffler, Ligtenberg and Moschytz: eleven multiplications for eight values. Constants
 * have 13 fractional bits. Broken data may overflow, so that all arithmetic wraps. */
constexpr int fraction = 13;
constexpr int between = 2; /* further fractional bits that the first pass leaves to the second */

constexpr uint32_t fixed(double value) {
  return static_cast<uint32_t>(static_cast<int32_t>(value * (1 << fraction) + (value < 0 ? -0.5 : 0.5)));
}

/* Transforms eight values; `put` gets each result with `fraction` more bits than the values had. */
template <class Get, class Put>
inline void inverse(Get get, Put put) {
  const uint32_t x0 = get(0), x1 = get(1), x2 = get(2), x3 = get(3), x4 = get(4), x5 = get(5), x6 = get(6),
                 x7 = get(7);

  const uint32_t turned = (x2 + x6) * fixed(0.541196100);
  const uint32_t outer = turned + x2 * fixed(0.765366865), inner = turned - x6 * fixed(1.847759065);
  const uint32_t sum = (x0 + x4) << fraction, difference = (x0 - x4) << fraction;
  const uint32_t even[4] = {sum + outer, difference + inner, difference - inner, sum - outer};

  const uint32_t common = (x1 + x3 + x5 + x7) * fixed(1.175875602);
  const uint32_t a = common - (x3 + x7) * fixed(1.961570560), b = common - (x1 + x5) * fixed(0.390180644);
  const uint32_t c = (x1 + x7) * fixed(0.899976223), d = (x3 + x5) * fixed(2.562915447);
  const uint32_t odd[4] = {x1 * fixed(1.501321110) + b - c, x3 * fixed(3.072711026) + a - d,
                           x5 * fixed(2.053119869) + b - d, x7 * fixed(0.298631336) + a - c};

  for (int i = 0; i < 4; ++i) {
    put(i, even[i] + odd[i]);
    put(7 - i, even[i] - odd[i]);
  }
}

template <int Bits>
inline int32_t rounded(uint32_t value) {
  return static_cast<int32_t>(value + (1u << (Bits - 1))) >> Bits;
}

}  // namespace

void DCTInverseTransform(const int16_t* coefficients, const DCTQuantTable& table, uint8_t* samples,
                         size_t stride) {
  uint32_t block[64];
  for (int x = 0; x < 8; ++x) {
    auto get = [&](int y) {
      return static_cast<uint32_t>(static_cast<int32_t>(coefficients[8 * y + x])) *
             table[static_cast<size_t>(8 * y + x)];
    };
    const int16_t* column = coefficients + x;
    if ((column[8] | column[16] | column[24] | column[32] | column[40] | column[48] | column[56]) == 0) {
      for (int y = 0; y < 8; ++y) block[8 * y + x] = get(0) << between;
      continue;
    }
    inverse(get, [&](int y, uint32_t value) {
      block[8 * y + x] = static_cast<uint32_t>(rounded<fraction - between>(value));
    });
  }
  for (int y = 0; y < 8; ++y) {
    const uint32_t* row = block + 8 * y;
    uint8_t* out = samples + static_cast<size_t>(y) * stride;
    inverse([&](int x) { return row[x]; },
            [&](int x, uint32_t value) {
              out[x] = static_cast<uint8_t>(std::clamp(rounded<fraction + between + 3>(value) + 128, 0, 255));
            });
  }
}

/* ---- Forward ---- */

namespace {

/* After Arai, Agui and Nakajima: five multiplications, and a factor for each result that `scales` takes out
 * again. */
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
