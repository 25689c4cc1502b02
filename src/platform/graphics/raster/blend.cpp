/*
 * Computes PDF blend modes on 8-bit rows, writing the result over the paint. blendRow picks the
 * function for the mode and hands it to each(), which treats every component alone, or to
 * eachWhole(), which blends three components as one color. Both go through Row, which turns
 * subtractive inks into values where 255 is white, and turns them back when it stores. Row also
 * weights the blend by the backdrop's opacity, so that paint over a transparent backdrop keeps its
 * color.
 */
#include "platform/graphics/raster/blend.h"

#include <algorithm>
#include <cmath>

namespace tovk::graphics {
namespace {

/* ---- One component, 255 being white ---- */

int screen(int b, int s) { return b + s - times(b, s); }
// Both branches keep the doubled source within 0 to 255: 127 gives 254 for times, and 128 gives 1
// for screen.
int hardLight(int b, int s) { return s < 128 ? times(b, 2 * s) : screen(b, 2 * s - 255); }
// The tests come in this order so that a black backdrop stays black even under a white source; the
// second one also prevents a division by zero. For b = 50 and s = 155 the result is 50 * 255 / 100
// = 127.
int colorDodge(int b, int s) { return b == 0 ? 0 : s == 255 ? 255 : std::min(255, b * 255 / (255 - s)); }
// The mirror image of colorDodge: white stays white even under a black source, and s == 0 never
// reaches the division.
int colorBurn(int b, int s) { return b == 255 ? 255 : s == 0 ? 0 : 255 - std::min(255, (255 - b) * 255 / s); }
int softLight(int back, int source) {
  const float b = back / 255.0f, s = source / 255.0f;
  if (s <= 0.5f) return static_cast<int>((b - (1 - 2 * s) * b * (1 - b)) * 255 + 0.5f);
  // The two formulas meet at b = 0.25, where both give 0.5, so there is no step in the tones.
  const float d = b <= 0.25f ? ((16 * b - 12) * b + 4) * b : std::sqrt(b);
  return static_cast<int>((b + (2 * s - 1) * (d - b)) * 255 + 0.5f);
}

/* ---- Whole colors ---- */

struct Rgb {
  int r, g, b;
};

// The weights add up to 100, so white gives exactly 255, and adding a number to all three
// components raises the result by that number.
int luminosity(Rgb c) { return (c.r * 30 + c.g * 59 + c.b * 11 + 50) / 100; }
int saturation(Rgb c) { return std::max({c.r, c.g, c.b}) - std::min({c.r, c.g, c.b}); }

// Shifts all components to the wanted luminosity, then pulls them towards that gray if one leaves
// the range. Red {255, 0, 0} has luminosity 77; for 128 it becomes {306, 51, 51}, and scaling by
// 127/178 gives {255, 74, 74}.
Rgb withLuminosity(Rgb c, int wanted) {
  const int shift = wanted - luminosity(c);
  c = {c.r + shift, c.g + shift, c.b + shift};
  const int l = luminosity(c), low = std::min({c.r, c.g, c.b}), high = std::max({c.r, c.g, c.b});
  auto scale = [&](int part, int whole) {
    if (whole == 0) return;
    c = {l + (c.r - l) * part / whole, l + (c.g - l) * part / whole, l + (c.b - l) * part / whole};
  };
  // At most one of these two applies, since the components of a color lie no more than 255 apart.
  if (low < 0) scale(l, l - low);
  if (high > 255) scale(255 - l, high - l);
  return {std::clamp(c.r, 0, 255), std::clamp(c.g, 0, 255), std::clamp(c.b, 0, 255)};
}

Rgb withSaturation(Rgb c, int wanted) {
  const int low = std::min({c.r, c.g, c.b}), range = saturation(c);
  // A gray has no hue to stretch; black is returned, and withLuminosity then makes it a gray
  // again.
  if (range == 0) return {0, 0, 0};
  // The lowest component becomes 0 and the highest `wanted`: {200, 100, 50} with 75 gives {75, 25,
  // 0}.
  return {(c.r - low) * wanted / range, (c.g - low) * wanted / range, (c.b - low) * wanted / range};
}

Rgb blendWhole(BlendMode mode, Rgb b, Rgb s) {
  switch (mode) {
    case BlendMode::hue: return withLuminosity(withSaturation(s, saturation(b)), luminosity(b));
    case BlendMode::saturation: return withLuminosity(withSaturation(b, saturation(s)), luminosity(b));
    case BlendMode::color: return withLuminosity(s, luminosity(b));
    default: return withLuminosity(b, luminosity(s));
  }
}

struct Row {
  bool subtractive;
  int components;
  const uint8_t *backdrop, *backdropAlpha;
  uint8_t* paint;
  int count;

  void set(int pixel, int component, int blended) {
    uint8_t& to = paint[pixel * components + component];
    if (subtractive) blended = 255 - blended;
    const int alpha = backdropAlpha ? backdropAlpha[pixel] : 255;
    // `to` still holds the paint's own color here, which is what shows where the backdrop is
    // transparent.
    to = static_cast<uint8_t>(alpha == 255 ? blended : times(to, 255 - alpha) + times(blended, alpha));
  }
  int value(const uint8_t* colors, int pixel, int component) const {
    const int v = colors[pixel * components + component];
    return subtractive ? 255 - v : v;
  }
};

template <class F>
void each(Row& row, F&& blend) {
  for (int i = 0; i < row.count; ++i) {
    if (row.backdropAlpha && row.backdropAlpha[i] == 0) continue;
    for (int c = 0; c < row.components; ++c)
      row.set(i, c, blend(row.value(row.backdrop, i, c), row.value(row.paint, i, c)));
  }
}

/* Applies a non-separable blend mode. Gray, and the black of CMYK, are not blended: they come from the
 * paint in the Luminosity mode, and otherwise from the backdrop. */
void eachWhole(Row& row, BlendMode mode) {
  const bool lightFromPaint = mode == BlendMode::luminosity;
  for (int i = 0; i < row.count; ++i) {
    if (row.backdropAlpha && row.backdropAlpha[i] == 0) continue;
    if (row.components >= 3) {
      auto rgb = [&](const uint8_t* colors) {
        return Rgb{row.value(colors, i, 0), row.value(colors, i, 1), row.value(colors, i, 2)};
      };
      // All three components are blended before the first set(), because set() overwrites the
      // paint that they are read from.
      const Rgb blended = blendWhole(mode, rgb(row.backdrop), rgb(row.paint));
      row.set(i, 0, blended.r);
      row.set(i, 1, blended.g);
      row.set(i, 2, blended.b);
    }
    for (int c = row.components >= 3 ? 3 : 0; c < row.components; ++c)
      row.set(i, c, row.value(lightFromPaint ? row.paint : row.backdrop, i, c));
  }
}

}  // namespace

void blendRow(BlendMode mode, bool subtractive, bool isSpot, int components, const uint8_t* backdrop,
              const uint8_t* backdropAlpha, uint8_t* paint, int count) {
  Row row{subtractive, components, backdrop, backdropAlpha, paint, count};
  // The comparison relies on the four non-separable modes being last in BlendMode. Difference and
  // exclusion would turn white on white into 0, which is full ink where neither side has any.
  if (isSpot && (mode >= BlendMode::hue || mode == BlendMode::difference || mode == BlendMode::exclusion))
    return;
  switch (mode) {
    case BlendMode::normal: return;
    case BlendMode::multiply: return each(row, times);
    case BlendMode::screen: return each(row, screen);
    case BlendMode::difference: return each(row, [](int b, int s) { return std::abs(b - s); });
    case BlendMode::darken: return each(row, [](int b, int s) { return std::min(b, s); });
    case BlendMode::lighten: return each(row, [](int b, int s) { return std::max(b, s); });
    case BlendMode::colorDodge: return each(row, colorDodge);
    case BlendMode::colorBurn: return each(row, colorBurn);
    case BlendMode::exclusion: return each(row, [](int b, int s) { return b + s - 2 * times(b, s); });
    case BlendMode::hardLight: return each(row, hardLight);
    // Overlay is hard light with the roles of backdrop and source exchanged.
    case BlendMode::overlay: return each(row, [](int b, int s) { return hardLight(s, b); });
    case BlendMode::softLight: return each(row, softLight);
    default: return eachWhole(row, mode);
  }
}

}  // namespace tovk::graphics
