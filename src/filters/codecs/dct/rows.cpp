#include "filters/codecs/dct/rows.h"

#include <algorithm>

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
    wide_[i].resize(size_t{frame.unitsWide} * frame.hMost * 8);
}

namespace {

/* ITU-R BT.601, with 16 fractional bits: what each difference adds to the colors. */
struct ColorTables {
  int16_t red[256], blue[256];
  int32_t greenByRed[256], greenByBlue[256];
  uint8_t clamped[3 * 256]; /* of a value from -256 to 511 */
};

constexpr ColorTables makeTables() {
  constexpr int32_t half = 1 << 15;
  ColorTables tables{};
  for (int32_t i = 0; i < 256; ++i) {
    tables.red[i] = static_cast<int16_t>((91881 * (i - 128) + half) >> 16);
    tables.blue[i] = static_cast<int16_t>((116130 * (i - 128) + half) >> 16);
    tables.greenByRed[i] = -46802 * (i - 128) + half;
    tables.greenByBlue[i] = -22554 * (i - 128);
    tables.clamped[256 + i] = static_cast<uint8_t>(i);
    tables.clamped[512 + i] = 255;
  }
  return tables;
}

constexpr ColorTables tables = makeTables();

/* Pixels of three colors, or of four with black behind them; `flip` turns RGB to CMY. */
template <int Count>
void toColors(const uint8_t* const* from, uint32_t width, uint8_t* out) {
  constexpr uint8_t flip = Count == 4 ? 255 : 0;
  const uint8_t *bright = from[0], *blue = from[1], *red = from[2], *black = from[3];
  const uint8_t* clamped = tables.clamped + 256;
  for (uint32_t x = 0; x < width; ++x, out += Count) {
    const int y = bright[x], b = blue[x], r = red[x];
    out[0] = clamped[y + tables.red[r]] ^ flip;
    out[1] = clamped[y + ((tables.greenByBlue[b] + tables.greenByRed[r]) >> 16)] ^ flip;
    out[2] = clamped[y + tables.blue[b]] ^ flip;
    if (Count == 4) out[3] = black[x];
  }
}

}  // namespace

bool DCTRows::next(uint8_t* out) {
  const DCTFrame& frame = decoder_.frame;
  if (row_ >= frame.height) return false;
  /* The samples of a row are blended with those below, which may belong to the next row of units. */
  const uint32_t unitRow = row_ / (8 * frame.vMost);
  while (unitRows_ < unitRow + 2 && unitRows_ < frame.unitsHigh && decoder_.decodeUnitRow()) ++unitRows_;
  if (unitRow >= unitRows_) return false;

  const size_t count = frame.components.size();
  const uint8_t* from[4] = {};
  for (size_t i = 0; i < count; ++i) from[i] = widen(i, row_);
  ++row_;
  if (count == 1) {
    std::copy_n(from[0], frame.width, out);
  } else if (color_ == DCTColor::plain) {
    for (uint32_t x = 0; x < frame.width; ++x)
      for (size_t i = 0; i < count; ++i) *out++ = from[i][x];
  } else if (color_ == DCTColor::ycc) {
    toColors<3>(from, frame.width, out);
  } else {
    toColors<4>(from, frame.width, out);
  }
  return true;
}

/* One line of a component at the full width. A sample that stands for two pixels lies between them, so that
 * each of them takes a quarter of the next sample on its side; with half as many lines too, the same holds
 * downwards. Components of other sizes just repeat the sample that a pixel's middle lies in. */
const uint8_t* DCTRows::widen(size_t index, uint32_t y) {
  const DCTFrame& frame = decoder_.frame;
  const DCTComponent& component = frame.components[index];
  const bool halfWide = component.h * 2 == frame.hMost, halfHigh = component.v * 2 == frame.vMost;
  const bool fullWide = component.h == frame.hMost, fullHigh = component.v == frame.vMost;
  const uint32_t line =
      ((2 * y + 1) * component.v - 1) / (2 * frame.vMost); /* at the height of the row's middle */
  if (fullWide && fullHigh) return decoder_.line(index, line);
  uint8_t* out = wide_[index].data();
  const uint32_t last = component.width - 1;

  if (component.width > 2 && halfWide && fullHigh) {
    const uint8_t* in = decoder_.line(index, line);
    for (uint32_t x = 0; x <= last; ++x) {
      const int own = 3 * in[x];
      out[2 * x] = static_cast<uint8_t>(x == 0 ? in[0] : (own + in[x - 1] + 1) >> 2);
      out[2 * x + 1] = static_cast<uint8_t>(x == last ? in[last] : (own + in[x + 1] + 2) >> 2);
    }
  } else if (component.width > 2 && halfWide && halfHigh) {
    blendLines(component, index, y);
    const int16_t* in = blended_.data();
    for (uint32_t x = 0; x <= last; ++x) {
      const int own = 3 * in[x];
      out[2 * x] = static_cast<uint8_t>((own + in[x == 0 ? 0 : x - 1] + 8) >> 4);
      out[2 * x + 1] = static_cast<uint8_t>((own + in[x == last ? last : x + 1] + 7) >> 4);
    }
  } else if (fullWide && halfHigh) {
    blendLines(component, index, y);
    for (uint32_t x = 0; x <= last; ++x) out[x] = static_cast<uint8_t>((blended_[x] + 1 + (y & 1)) >> 2);
  } else {
    const uint8_t* in = decoder_.line(index, line);
    const uint32_t sample = 2 * frame.hMost;
    for (uint32_t x = 0, middle = component.h; x < frame.width; ++x, middle += 2 * component.h) {
      const uint32_t at = middle / sample;
      const bool between = middle % sample == 0; /* two samples, as the second of three pixels */
      out[x] = static_cast<uint8_t>(between ? (in[at - 1] + in[at] + 1) >> 1 : in[at]);
    }
  }
  return out;
}

/* Three parts of the line that a row lies in, and one of the line next to it. */
void DCTRows::blendLines(const DCTComponent& component, size_t index, uint32_t y) {
  const uint32_t lowest = std::min(component.height, unitRows_ * component.v * 8) - 1;
  const uint32_t line = y / 2, beside = y & 1 ? std::min(line + 1, lowest) : line == 0 ? 0 : line - 1;
  const uint8_t *near = decoder_.line(index, line), *far = decoder_.line(index, beside);
  blended_.resize(component.width);
  for (uint32_t x = 0; x < component.width; ++x) blended_[x] = static_cast<int16_t>(3 * near[x] + far[x]);
}

}  // namespace tovk
