#include "platform/graphics/raster/composite.h"

#include <algorithm>
#include <cstring>

#include "platform/graphics/raster/blend.h"

namespace tovk::graphics {
namespace {

constexpr int chunk = 256; /* pixels that are worked on at a time */

/* Copies the components of one plane out of `colors`, which has all inks interleaved. */
void pick(const uint8_t* colors, int inks, int first, int components, int count, uint8_t* out) {
  for (int i = 0; i < count; ++i)
    for (int c = 0; c < components; ++c) out[i * components + c] = colors[i * inks + first + c];
}

/* Returns what overprinting paints of an ink that it keeps: the backdrop's color, as far as that is opaque,
 * and otherwise the object's own, which has none of the ink. */
uint8_t keptInk(int own, int backdrop, int backdropAlpha) { return mix(own, backdrop, backdropAlpha); }

/* In a knockout group, each painted object is composited with the group's backdrop, and replaces earlier
 * objects in proportion to its shape. A pixel's new color is therefore a weighted sum of its old color,
 * the backdrop and the paint. These are the three weights. */
struct KnockoutWeights {
  float old, backdrop, paint;
};

void compositeKnockout(Surface& surface, const PaintRow& row, BlendMode blend, uint64_t keep) {
  const Surface* base = surface.backdrop;
  static constexpr uint8_t transparent[chunk] = {};
  const uint8_t* under = !base ? transparent : base->alpha ? base->at(base->alpha, row.x, row.y) : nullptr;
  uint8_t* alpha = surface.at(surface.alpha, row.x, row.y);
  uint8_t* own = surface.ownAlpha ? surface.at(surface.ownAlpha, row.x, row.y) : alpha;
  uint8_t opaque[chunk];
  std::memset(opaque, 255, row.count);
  if (!under) under = opaque;

  KnockoutWeights weights[chunk];
  for (int i = 0; i < row.count; ++i) {
    const float f = row.shape[i] / 255.0f, a = row.alpha[i] / 255.0f, a0 = under[i] / 255.0f;
    const float before = alpha[i] / 255.0f, ownAfter = (1 - f) * (own[i] / 255.0f) + a;
    const float after = a0 + ownAfter - a0 * ownAfter;
    const float scale = after > 0 ? 1 / after : 0;
    weights[i] = {(1 - f) * before * scale, (f - a) * a0 * scale, a * scale};
    own[i] = static_cast<uint8_t>(std::min(ownAfter, 1.0f) * 255 + 0.5f);
    alpha[i] = static_cast<uint8_t>(std::min(after, 1.0f) * 255 + 0.5f);
  }
  int first = 0;
  for (size_t p = 0; p < surface.colors.size(); ++p) {
    const Plane& plane = surface.colors[p];
    const int n = plane.components;
    uint8_t* to = surface.at(plane, row.x, row.y);
    uint8_t paint[chunk * mostComponents];
    static constexpr uint8_t empty[chunk * mostComponents] = {};
    pick(row.colors, surface.inks.count(), first, n, row.count, paint);
    const uint8_t* below = base ? base->at(base->colors[p], row.x, row.y) : empty;
    blendRow(blend, surface.subtractive(p), p > 0, n, below, under, paint, row.count);
    for (int i = 0; i < row.count; ++i)
      for (int c = 0; c < n; ++c) {
        const int k = i * n + c;
        if (keep >> (first + c) & 1)
          paint[k] = keptInk(row.colors[i * surface.inks.count() + first + c], below[k], under[i]);
        const float v = weights[i].old * to[k] + weights[i].backdrop * below[k] + weights[i].paint * paint[k];
        to[k] = static_cast<uint8_t>(std::clamp(v + 0.5f, 0.0f, 255.0f));
      }
    first += n;
  }
}

/* Adds the paint's opacity to `alpha`. `parts` receives the paint's share of each pixel's new opacity. */
void addOpacity(uint8_t* alpha, const uint8_t* paint, uint8_t* parts, int count) {
  if (allAre(255, paint, count) || allAre(0, alpha, count)) {
    std::memcpy(alpha, paint, count);
    for (int i = 0; i < count; ++i) parts[i] = paint[i] ? 255 : 0;
    return;
  }
  uniteRow(alpha, paint, count);
  for (int i = 0; i < count; ++i) parts[i] = static_cast<uint8_t>(shareOf(paint[i], alpha[i]));
}

void compositeChunk(Surface& surface, const PaintRow& row, BlendMode blend, uint64_t keep) {
  if (surface.shape) uniteRow(surface.at(surface.shape, row.x, row.y), row.shape, row.count);
  if (surface.knockout) return compositeKnockout(surface, row, blend, keep);
  if (allAre(0, row.alpha, row.count)) return;
  if (surface.ownAlpha) uniteRow(surface.at(surface.ownAlpha, row.x, row.y), row.alpha, row.count);

  /* `parts`: the weight of the paint in each pixel's new color; 255 where the pixel was transparent.
   * `under`: the pixels' opacity before painting. */
  uint8_t parts[chunk], under[chunk];
  const uint8_t* weights = row.alpha;
  const uint8_t* backdropAlpha = nullptr;
  if (surface.alpha) {
    uint8_t* alpha = surface.at(surface.alpha, row.x, row.y);
    if (!allAre(255, alpha, row.count)) {
      std::memcpy(under, alpha, row.count);
      backdropAlpha = under;
      addOpacity(alpha, row.alpha, parts, row.count);
      weights = parts;
    }
  }
  const int inks = surface.inks.count();
  int first = 0;
  for (size_t p = 0; p < surface.colors.size(); ++p) {
    const Plane& plane = surface.colors[p];
    const int n = plane.components;
    uint8_t* to = surface.at(plane, row.x, row.y);
    const uint8_t* paint = row.colors;
    uint8_t changed[chunk * mostComponents];
    const uint64_t kept = keep >> first & ((uint64_t{1} << n) - 1);
    if (inks != n || blend != BlendMode::normal || kept) {
      pick(row.colors, inks, first, n, row.count, changed);
      if (blend != BlendMode::normal)
        blendRow(blend, surface.subtractive(p), p > 0, n, to, backdropAlpha, changed, row.count);
      for (int c = 0; kept && c < n; ++c)
        if (kept >> c & 1)
          for (int i = 0; i < row.count; ++i)
            changed[i * n + c] = keptInk(row.colors[i * inks + first + c], to[i * n + c],
                                         backdropAlpha ? backdropAlpha[i] : 255);
      paint = changed;
    }
    mixPixels(to, paint, weights, n, row.count);
    first += n;
  }
}

}  // namespace

void composite(Surface& surface, const PaintRow& row, BlendMode blend, uint64_t keep) {
  const int inks = surface.inks.count();
  for (int done = 0; done < row.count; done += chunk)
    compositeChunk(surface,
                   {row.x + done, row.y, std::min(chunk, row.count - done), row.colors + done * inks,
                    row.shape + done, row.alpha + done},
                   blend, keep);
}

}  // namespace tovk::graphics
