#include "platform/graphics/raster/solid_brush.h"

#include <cstring>
#include <utility>

#include "platform/graphics/raster/pixel_rows.h"
#include "support/vectorized.h"

namespace tovk::graphics {
namespace {

using Bytes = uint8_t __attribute__((vector_size(Stamp::vectorBytes)));
using Words = uint16_t __attribute__((vector_size(2 * Stamp::vectorBytes)));

/* Expands the coverage of 16 pixels to one byte per component, and returns vector number `part` of the
 * result. */
template <int components, int part, int... lane>
[[gnu::always_inline]] inline Bytes spread(Bytes coverage, std::integer_sequence<int, lane...>) {
  return __builtin_shufflevector(coverage, coverage, ((part * Stamp::vectorBytes + lane) / components)...);
}

/* Mixes the color into 16 pixels, which take `components` vectors. Handles vector number `part`, then
 * recurses for the next one while it lies within the first `bytes` bytes. */
template <int components, int part = 0>
[[gnu::always_inline]] inline void mixGroup(uint8_t* __restrict pixels, const uint8_t* __restrict color,
                                            Bytes coverage, int bytes) {
  constexpr int first = part * Stamp::vectorBytes;
  const Bytes parts =
      spread<components, part>(coverage, std::make_integer_sequence<int, Stamp::vectorBytes>());
  Bytes under, over;
  std::memcpy(&under, pixels + first, sizeof under);
  std::memcpy(&over, color + first, sizeof over);
  /* The linear interpolation of mix() in pixel_rows.h, rearranged to multiply by `parts` only once. `to -
   * from` may wrap around, but the sum is still correct. */
  const Words from = __builtin_convertvector(under, Words), to = __builtin_convertvector(over, Words);
  const Words sum = from * 255 + (to - from) * __builtin_convertvector(parts, Words) + 128;
  under = __builtin_convertvector((sum + (sum >> 8)) >> 8, Bytes);
  std::memcpy(pixels + first, &under, sizeof under);
  if constexpr (part + 1 < components)
    if (bytes > first + Stamp::vectorBytes) mixGroup<components, part + 1>(pixels, color, coverage, bytes);
}

template <int components>
TOVK_VECTORIZED void mixStamp(uint8_t* __restrict pixels, ptrdiff_t rowBytes, const uint8_t* __restrict color,
                              const uint8_t* __restrict stamp, int width, int rows) {
  constexpr Bytes lanes = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15};
  const uint8_t lastLane = static_cast<uint8_t>((width - 1) % Stamp::vectorBytes);
  const Bytes withinRow = Bytes(lanes <= lastLane); /* lane mask for the last vector of a row */
  for (int y = 0; y < rows; ++y, pixels += rowBytes, stamp += width) {
    __builtin_prefetch(pixels + 128, 1); /* the next glyphs of the line will be painted there */
    for (int x = 0; x < width; x += Stamp::vectorBytes) {
      Bytes coverage;
      std::memcpy(&coverage, stamp + x, sizeof coverage);
      if (x + Stamp::vectorBytes >= width) coverage &= withinRow;
      mixGroup<components>(pixels + x * components, color, coverage, (width - x) * components);
    }
  }
}

/* Mixes a color into `count` bytes with the weight `part` (0 to 255). `block` holds the color, repeated to
 * fill `blockBytes`. */
void mixBlocks(uint8_t* bytes, const uint8_t* block, int blockBytes, int part, ptrdiff_t count) {
  for (ptrdiff_t done = 0; done < count; done += blockBytes) {
    const int now = static_cast<int>(std::min<ptrdiff_t>(blockBytes, count - done));
    if (part == 255)
      std::memcpy(bytes + done, block, now);
    else
      mixBytes(bytes + done, block, part, now);
  }
}

}  // namespace

Stamp::Stamp(const Shape& shape, const IntRect& bounds)
    : coverage(std::make_unique<uint8_t[]>(bytes(bounds))) {
  uint8_t* row = coverage.get();
  for (int y = bounds.y0; y < bounds.y1; ++y, row += bounds.width())
    for (const Run& run : shape.row(y)) {
      row[run.x - bounds.x0] = run.coverage;
      if (run.length > 1) std::memset(row + (run.x - bounds.x0), run.coverage, run.length);
    }
}

void Stamp::toShape(const IntRect& bounds, Shape& shape) const {
  shape.assign(coverage.get(), bounds.width(), bounds);
}

SolidBrush::SolidBrush(Surface& surface, const uint8_t* color, int alpha) : surface_(surface), alpha_(alpha) {
  layers_.resize(surface.colors.size());
  for (size_t i = 0; i < layers_.size(); ++i) {
    layers_[i].components = surface.colors[i].components;
    repeatPixel(layers_[i].color, color, layers_[i].components, blockPixels);
    color += layers_[i].components;
  }
}

bool SolidBrush::paint(const Stamp& stamp, const IntRect& place) {
  if (alpha_ != 255 || layers_.size() != 1 || surface_.ownAlpha) return false;
  if (Stamp::paddedWidth(place) > surface_.bounds.x1 - place.x0) return false;
  for (int y = place.y0; surface_.alpha && y < place.y1; ++y)
    if (!allAre(255, surface_.at(surface_.alpha, place.x0, y), place.width())) return false;
  const Plane& plane = surface_.colors[0];
  constexpr decltype(&mixStamp<1>) mixers[maxComponents] = {mixStamp<1>, mixStamp<2>, mixStamp<3>,
                                                            mixStamp<4>};
  mixers[plane.components - 1](surface_.at(plane, place.x0, place.y0), plane.rowBytes, layers_[0].color,
                               stamp.coverage.get(), place.width(), place.height());
  return true;
}

void SolidBrush::paint(const Shape& shape, int dx, int dy, const IntRect& area, const Shape* clip) {
  if (layers_.size() == 1 && !surface_.alpha && !surface_.ownAlpha) {
    if (layers_[0].components == 1) return paintOpaquePlane<1>(shape, dx, dy, area, clip);
    if (layers_[0].components == 3) return paintOpaquePlane<3>(shape, dx, dy, area, clip);
  }
  for (int y = area.y0; y < area.y1; ++y) {
    for (size_t i = 0; i < layers_.size(); ++i) layers_[i].row = surface_.at(surface_.colors[i], 0, y);
    const Shape::Row clipRow = clip ? clip->row(y) : Shape::Row{};
    eachRun(shape.row(y - dy), dx, clip ? &clipRow : nullptr, area.x0, area.x1,
            [&](int x, int end, int coverage) { paintRun(x, y, end - x, times(coverage, alpha_)); });
  }
}

/* Paints on a single plane without alpha. Short runs are mixed inline: most are the one or two pixels of
 * an edge, for which a call would cost more than the work. */
template <int components>
void SolidBrush::paintOpaquePlane(const Shape& shape, int dx, int dy, const IntRect& area,
                                  const Shape* clip) {
  constexpr int shortRun = 4;
  const uint8_t* block = layers_[0].color;
  uint8_t color[components];
  std::memcpy(color, block, components);
  const int alpha = alpha_;
  for (int y = area.y0; y < area.y1; ++y) {
    uint8_t* row = surface_.at(surface_.colors[0], 0, y);
    const Shape::Row clipRow = clip ? clip->row(y) : Shape::Row{};
    eachRun(shape.row(y - dy), dx, clip ? &clipRow : nullptr, area.x0, area.x1,
            [&](int x, int end, int coverage) {
              const int part = times(coverage, alpha);
              uint8_t* pixel = row + ptrdiff_t{x} * components;
              if (end - x > shortRun)
                return mixBlocks(pixel, block, blockPixels * components, part,
                                 ptrdiff_t{end - x} * components);
              for (; x < end; ++x, pixel += components) {
#pragma GCC unroll 4
                for (int c = 0; c < components; ++c) pixel[c] = mix(pixel[c], color[c], part);
              }
            });
  }
}

/* Paints `count` pixels from (x, y) rightward with the opacity `alpha`. Neighboring surface pixels of
 * equal opacity, the usual case, need the same mixing weight and are mixed together. */
void SolidBrush::paintRun(int x, int y, int count, int alpha) {
  if (surface_.ownAlpha) {
    uint8_t* own = surface_.at(surface_.ownAlpha, x, y);
    for (int i = 0; i < count; ++i) own[i] = static_cast<uint8_t>(unite(own[i], alpha));
  }
  if (!surface_.alpha) return mixAlike(x, count, alpha);
  uint8_t* under = surface_.at(surface_.alpha, x, y);
  for (int done = 0; done < count;) {
    const int alike = count == 1 ? 1 : equalBytes(under + done, count - done);
    const int after = unite(under[done], alpha);
    std::fill_n(under + done, alike, static_cast<uint8_t>(after));
    mixAlike(x + done, alike, shareOf(alpha, after));
    done += alike;
  }
}

inline void SolidBrush::mixAlike(int x, int count, int part) {
  for (const Layer& layer : layers_) {
    const int n = layer.components;
    uint8_t* pixel = layer.row + ptrdiff_t{x} * n;
    if (count > 1)
      mixBlocks(pixel, layer.color, blockPixels * n, part, ptrdiff_t{count} * n);
    else
      for (int c = 0; c < std::min(n, maxComponents); ++c) pixel[c] = mix(pixel[c], layer.color[c], part);
  }
}

}  // namespace tovk::graphics
