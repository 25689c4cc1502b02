#include "platform/graphics/raster/composite.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "platform/graphics/raster/blend.h"

namespace tovk::graphics {
namespace {

constexpr int chunk = 256; /* pixels that are worked on at a time */

int unite(int a, int b) { return a + b - times(a, b); }
int mix(int from, int to, int part) {
  const int v = from * (255 - part) + to * part + 128;
  return (v + (v >> 8)) >> 8;
}

/* ---- The same for sixteen bytes at once ---- */

using Bytes = uint8_t __attribute__((vector_size(16)));
using Words = uint16_t __attribute__((vector_size(32)));

Bytes bytesAt(const uint8_t* from) {
  Bytes bytes;
  std::memcpy(&bytes, from, sizeof bytes);
  return bytes;
}
void mixVector(uint8_t* from, const Words& share, int part) {
  Words v = __builtin_convertvector(bytesAt(from), Words) * static_cast<uint16_t>(255 - part) + share;
  v = (v + (v >> 8)) >> 8;
  const Bytes bytes = __builtin_convertvector(v, Bytes);
  std::memcpy(from, &bytes, sizeof bytes);
}
/* What the color adds. */
void getShare(const uint8_t* to, int part, Words& share) {
  share = __builtin_convertvector(bytesAt(to), Words) * static_cast<uint16_t>(part) + uint16_t{128};
}

/* Sixteen pixels of one color are as many vectors as there are components, again and again. */
template <int components>
void mixBlocks(uint8_t* from, const uint8_t* to, int blocks, int part) {
  Words shares[components];
  for (int i = 0; i < components; ++i) getShare(to + 16 * i, part, shares[i]);
  for (; blocks > 0; --blocks)
    for (int i = 0; i < components; ++i, from += 16) mixVector(from, shares[i], part);
}

void mixBytes(uint8_t* from, const uint8_t* to, int count, int part) {
  for (; count >= 16; from += 16, to += 16, count -= 16) {
    Words share;
    getShare(to, part, share);
    mixVector(from, share, part);
  }
  for (int i = 0; i < count; ++i) from[i] = static_cast<uint8_t>(mix(from[i], to[i], part));
}

/* part * 255 / whole, for part <= whole, without a division. */
constexpr std::array<uint32_t, 256> reciprocals = [] {
  std::array<uint32_t, 256> table{};
  for (uint32_t i = 1; i < 256; ++i) table[i] = (255 * 65536 + i / 2) / i;
  return table;
}();
int share(int part, int whole) { return static_cast<int>((part * reciprocals[whole] + 32768) >> 16); }

void uniteRow(uint8_t* to, const uint8_t* with, int count) {
  for (int i = 0; i < count; ++i) to[i] = static_cast<uint8_t>(unite(to[i], with[i]));
}

/* How many bytes from the first on are like it. */
int equalBytes(const uint8_t* bytes, int count) {
  const uint64_t wanted = *bytes * uint64_t{0x0101010101010101};
  int i = 1;
  for (; i + 32 <= count; i += 32) {
    uint64_t some[4];
    std::memcpy(some, bytes + i, sizeof some);
    if ((some[0] ^ wanted) | (some[1] ^ wanted) | (some[2] ^ wanted) | (some[3] ^ wanted)) break;
  }
  while (i < count && bytes[i] == *bytes) ++i;
  return i;
}

/* Colors of one plane in place of the part of `colors` (all inks) that belongs to it. */
void pick(const uint8_t* colors, int inks, int first, int components, int count, uint8_t* out) {
  for (int i = 0; i < count; ++i)
    for (int c = 0; c < components; ++c) out[i * components + c] = colors[i * inks + first + c];
}

void mixRow(uint8_t* to, const uint8_t* colors, const uint8_t* parts, int components, int count) {
  for (int i = 0; i < count; ++i, to += components, colors += components) {
    const int part = parts[i];
    if (part == 0) continue;
    if (part == 255)
      std::memcpy(to, colors, components);
    else
      for (int c = 0; c < components; ++c) to[c] = static_cast<uint8_t>(mix(to[c], colors[c], part));
  }
}

/* In a knockout group every mark meets the backdrop alone: what stood there before goes by the mark's shape.
 */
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
  if (!under) std::memset(opaque, 255, sizeof opaque), under = opaque;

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
    uint8_t paint[chunk * mostComponents], empty[chunk * mostComponents] = {};
    pick(row.colors, surface.inks.count(), first, n, row.count, paint);
    const uint8_t* below = base ? base->at(base->colors[p], row.x, row.y) : empty;
    blendRow(blend, surface.subtractive(p), p > 0, n, below, under, paint, row.count);
    for (int i = 0; i < row.count; ++i)
      for (int c = 0; c < n; ++c) {
        if (keep >> (first + c) & 1) continue;
        const int k = i * n + c;
        const float v = weights[i].old * to[k] + weights[i].backdrop * below[k] + weights[i].paint * paint[k];
        to[k] = static_cast<uint8_t>(std::clamp(v + 0.5f, 0.0f, 255.0f));
      }
    first += n;
  }
}

void compositeChunk(Surface& surface, const PaintRow& row, BlendMode blend, uint64_t keep) {
  if (surface.shape) uniteRow(surface.at(surface.shape, row.x, row.y), row.shape, row.count);
  if (surface.knockout) return compositeKnockout(surface, row, blend, keep);
  if (surface.ownAlpha) uniteRow(surface.at(surface.ownAlpha, row.x, row.y), row.alpha, row.count);

  /* How far each pixel's color moves towards the paint: all the way where it had none. */
  uint8_t parts[chunk], under[chunk];
  const uint8_t* weights = row.alpha;
  const uint8_t* backdropAlpha = nullptr;
  if (surface.alpha) {
    uint8_t* alpha = surface.at(surface.alpha, row.x, row.y);
    if (*alpha != 255 || equalBytes(alpha, row.count) != row.count) {
      std::memcpy(under, alpha, row.count);
      backdropAlpha = under;
      for (int i = 0; i < row.count; ++i) {
        const int after = unite(alpha[i], row.alpha[i]);
        parts[i] = static_cast<uint8_t>(share(row.alpha[i], after));
        alpha[i] = static_cast<uint8_t>(after);
      }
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
          for (int i = 0; i < row.count; ++i) changed[i * n + c] = to[i * n + c];
      paint = changed;
    }
    mixRow(to, paint, weights, n, row.count);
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

SolidBrush::SolidBrush(Surface& surface, const uint8_t* color) : surface_(surface) {
  for (const Plane& plane : surface.colors) {
    Layer& layer = layers_.emplace_back();
    layer.components = plane.components;
    for (int i = 0; i < block; ++i) std::memcpy(layer.color + i * plane.components, color, plane.components);
    color += plane.components;
  }
}

void SolidBrush::moveTo(int y) {
  for (size_t i = 0; i < layers_.size(); ++i) layers_[i].row = surface_.at(surface_.colors[i], 0, y);
  if (surface_.alpha) alpha_ = surface_.at(surface_.alpha, 0, y);
  if (surface_.ownAlpha) ownAlpha_ = surface_.at(surface_.ownAlpha, 0, y);
}

/* Where neighbours are equally opaque, which is nearly everywhere, their colors all move by the same part.
 */
void SolidBrush::paint(int x, int count, int alpha) {
  for (int i = 0; ownAlpha_ && i < count; ++i)
    ownAlpha_[x + i] = static_cast<uint8_t>(unite(ownAlpha_[x + i], alpha));
  if (!alpha_) return mixAlike(x, count, alpha);
  while (count > 0) {
    uint8_t* under = alpha_ + x;
    const int before = *under, alike = count == 1 ? 1 : equalBytes(under, count);
    int part = alpha;
    if (before != 255) {
      const int after = unite(before, alpha);
      part = share(alpha, after);
      std::memset(under, after, alike);
    }
    mixAlike(x, alike, part);
    x += alike, count -= alike;
  }
}

inline void SolidBrush::mixAlike(int x, int count, int part) {
  for (const Layer& layer : layers_) {
    const int n = layer.components;
    uint8_t* pixels = layer.row + static_cast<ptrdiff_t>(x) * n;
    int bytes = count * n;
    if (count >= block) {
      const int blocks = count / block;
      static constexpr void (*mixers[])(uint8_t*, const uint8_t*, int, int) = {mixBlocks<1>, mixBlocks<2>,
                                                                               mixBlocks<3>, mixBlocks<4>};
      mixers[n - 1](pixels, layer.color, blocks, part);
      pixels += blocks * block * n, bytes -= blocks * block * n;
    }
    mixBytes(pixels, layer.color, bytes, part);
  }
}

}  // namespace tovk::graphics
