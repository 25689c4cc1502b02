#include "filters/codecs/dct/rows.h"

#include <algorithm>

#include "support/vectorized.h"

namespace tovk {

DCTColor DCTRows::colorOf(const DCTDecoder& decoder, std::optional<DCTColor> given) {
  const size_t count = decoder.frame.components.size();
  DCTColor color = decoder.color.value_or(given.value_or(count == 3 ? DCTColor::ycc : DCTColor::plain));
  if (count < 3 || color == DCTColor::plain) return DCTColor::plain;
  return count == 4 ? DCTColor::ycck : DCTColor::ycc;
}

DCTRows::DCTRows(DCTDecoder& decoder, std::optional<DCTColor> given)
    : decoder_(decoder), color_(colorOf(decoder, given)) {
  const DCTFrame& frame = decoder.frame;
  for (size_t i = 0; i < frame.components.size(); ++i)
    wide_[i].resize(size_t{frame.unitsWide} * frame.hMax * 8);
}

namespace {

inline uint8_t clamped(int16_t value) {
  return static_cast<uint8_t>(std::min<int16_t>(std::max<int16_t>(value, 0), 255));
}

/* YCbCr to RGB, with black passed through when `count` is 4; `flip` turns RGB to CMY. The factors are
 * those of ITU-R BT.601, with 16 fractional bits. Their integer parts are added separately, so that the
 * rest fits 16 bits. */
template <size_t count>
TOVK_VECTORIZED void toColors(const uint8_t* const* from, size_t width, uint8_t* __restrict out) {
  constexpr uint8_t flip = count == 4 ? 255 : 0;
  constexpr int32_t one = 1 << 16, half = one / 2;
  constexpr int16_t redByCr = 91881 - one, greenByCr = one - 46802, greenByCb = -22554,
                    blueByCb = 116130 - 2 * one;
  const uint8_t *luma = from[0], *blue = from[1], *red = from[2], *black = from[3];
  for (size_t x = 0; x < width; ++x) {
    const int16_t y = luma[x], b = static_cast<int16_t>(blue[x] - 128),
                  r = static_cast<int16_t>(red[x] - 128);
    out[x * count] = clamped(static_cast<int16_t>(y + r + ((redByCr * r + half) >> 16))) ^ flip;
    out[x * count + 1] =
        clamped(static_cast<int16_t>(y - r + ((greenByCb * b + greenByCr * r + half) >> 16))) ^ flip;
    out[x * count + 2] = clamped(static_cast<int16_t>(y + 2 * b + ((blueByCb * b + half) >> 16))) ^ flip;
    if (count == 4) out[x * count + 3] = black[x];
  }
}

template <size_t count>
TOVK_VECTORIZED void interleave(const uint8_t* const* from, size_t width, uint8_t* __restrict out) {
  const uint8_t* const lines[] = {from[0], from[1], from[2], from[3]};
  for (size_t x = 0; x < width; ++x) {
#pragma GCC unroll 4
    for (size_t i = 0; i < count; ++i) out[x * count + i] = lines[i][x];
  }
}

/* Doubles the width of a line with a triangle filter: 3/4 of a sample and 1/4 of its neighbor. The input
 * samples have (shift - 2) fractional bits. Rounding alternates between two biases, so that its errors do
 * not tint the image. */
template <int shift, int leftBias, int rightBias, class Sample>
TOVK_VECTORIZED void doubleWidth(const Sample* in, size_t last, uint8_t* __restrict out) {
  auto pixel = [](int own, int beside, int bias) {
    return static_cast<uint8_t>(static_cast<uint16_t>(3 * own + beside + bias) >> shift);
  };
  out[0] = pixel(in[0], in[0], leftBias);
  for (size_t x = 0; x < last; ++x) {
    out[2 * x + 1] = pixel(in[x], in[x + 1], rightBias);
    out[2 * x + 2] = pixel(in[x + 1], in[x], leftBias);
  }
  out[2 * last + 1] = pixel(in[last], in[last], rightBias);
}

}  // namespace

bool DCTRows::DCTDecodeNextRow(uint8_t* out) {
  const DCTFrame& frame = decoder_.frame;
  if (row_ >= frame.height) return false;
  /* Decode one row of MCUs ahead: upsampling blends in the line of samples below, which may belong to that
   * next row. */
  const uint32_t unitRow = row_ / (8 * frame.vMax);
  while (unitRows_ < unitRow + 2 && unitRows_ < frame.unitsHigh && decoder_.DCTDecodeMcuRow()) ++unitRows_;
  if (unitRow >= unitRows_) return false;

  DCTOutputRow(out);
  ++row_;
  return true;
}

/* Upsamples the components for row `row_`, converts the colors, and interleaves them into `out`. */
void DCTRows::DCTOutputRow(uint8_t* out) {
  const DCTFrame& frame = decoder_.frame;
  const size_t count = frame.components.size();
  const uint8_t* from[4] = {};
  for (size_t i = 0; i < count; ++i) from[i] = upsample(i, row_);
  if (count == 1) {
    std::copy_n(from[0], frame.width, out);
  } else if (color_ == DCTColor::plain) {
    (count == 2 ? interleave<2> : count == 3 ? interleave<3> : interleave<4>)(from, frame.width, out);
  } else if (color_ == DCTColor::ycc) {
    toColors<3>(from, frame.width, out);
  } else {
    toColors<4>(from, frame.width, out);
  }
}

/* Upsamples one line of a component to the full width. Factors of two use a triangle filter, horizontally
 * and vertically; other factors take the sample that a pixel's center lies in. */
const uint8_t* DCTRows::upsample(size_t index, uint32_t y) {
  const DCTFrame& frame = decoder_.frame;
  const DCTComponent& component = frame.components[index];
  const bool halfWide = component.h * 2 == frame.hMax, halfHigh = component.v * 2 == frame.vMax;
  const bool fullWide = component.h == frame.hMax, fullHigh = component.v == frame.vMax;
  /* The component's line at the middle of image row `y`. */
  const uint32_t line = ((2 * y + 1) * component.v - 1) / (2 * frame.vMax);
  if (fullWide && fullHigh) return decoder_.line(index, line);
  uint8_t* out = wide_[index].data();
  const uint32_t last = component.width - 1;

  if (component.width > 2 && halfWide && fullHigh) {
    doubleWidth<2, 1, 2>(decoder_.line(index, line), last, out);
  } else if (component.width > 2 && halfWide && halfHigh) {
    blendLines(component, index, y);
    doubleWidth<4, 8, 7>(blended_.data(), last, out);
  } else if (fullWide && halfHigh) {
    blendLines(component, index, y);
    for (uint32_t x = 0; x <= last; ++x) out[x] = static_cast<uint8_t>((blended_[x] + 1 + (y & 1)) >> 2);
  } else {
    const uint8_t* in = decoder_.line(index, line);
    const uint32_t sample = 2 * frame.hMax;
    for (uint32_t x = 0, middle = component.h; x < frame.width; ++x, middle += 2 * component.h) {
      const uint32_t at = middle / sample;
      const bool between = middle % sample == 0; /* the pixel's center lies on the border of two samples */
      out[x] = static_cast<uint8_t>(between ? (in[at - 1] + in[at] + 1) >> 1 : in[at]);
    }
  }
  return out;
}

/* Vertical triangle filter: 3/4 of the row's own line and 1/4 of the adjacent one. */
void DCTRows::blendLines(const DCTComponent& component, size_t index, uint32_t y) {
  const uint32_t lowest = std::min(component.height, unitRows_ * component.v * 8) - 1;
  const uint32_t line = y / 2, beside = y & 1 ? std::min(line + 1, lowest) : line == 0 ? 0 : line - 1;
  const uint8_t *near = decoder_.line(index, line), *far = decoder_.line(index, beside);
  blended_.resize(component.width);
  std::transform(near, near + component.width, far, blended_.data(),
                 [](int own, int other) { return static_cast<int16_t>(3 * own + other); });
}

}  // namespace tovk
