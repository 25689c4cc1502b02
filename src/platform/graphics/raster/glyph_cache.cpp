#include "platform/graphics/raster/glyph_cache.h"

#include <bit>
#include <utility>

#include "support/thread_block.h"

struct tovk::GlyphState {
  graphics::GlyphCache cache;
};

namespace tovk::graphics {
namespace {

constexpr size_t mostBytes = 16 << 20;
constexpr double largestEm = 200; /* pixels */
constexpr int phases = 4;

}  // namespace

GlyphCache& GlyphCache::get() { return block().glyphs->cache; }
void GlyphCache::start() { block().glyphs = new GlyphState; }
void GlyphCache::stop() { delete std::exchange(block().glyphs, nullptr); }

size_t GlyphCache::Hash::operator()(const Key& key) const {
  uint64_t hash = std::bit_cast<uintptr_t>(key.font);
  for (uint64_t part : {uint64_t{key.glyph} << 8 | key.phase,
                        uint64_t{std::bit_cast<uint32_t>(key.a)} << 32 | std::bit_cast<uint32_t>(key.b),
                        uint64_t{std::bit_cast<uint32_t>(key.c)} << 32 | std::bit_cast<uint32_t>(key.d)})
    hash = (hash ^ part) * 0x9E3779B97F4A7C15, hash ^= hash >> 32;
  return hash;
}

void GlyphCache::clear() {
  shapes_.clear();
  fonts_.clear();
  bytes_ = 0;
}

GlyphCache::Placed GlyphCache::find(const TAVRef<GlyphSource>& font, uint32_t glyph, const Matrix& matrix,
                                    double tolerance) {
  const double em = std::max(std::hypot(matrix.a, matrix.b), std::hypot(matrix.c, matrix.d));
  if (!(em < largestEm)) return {.tooLarge = true};
  if (!(std::fabs(matrix.e) < farAway && std::fabs(matrix.f) < farAway)) return {};
  const int64_t x = std::llround(matrix.e * phases), y = std::llround(matrix.f * phases);
  Placed placed;
  placed.dx = static_cast<int>(x >> 2), placed.dy = static_cast<int>(y >> 2);
  const int phaseX = x & (phases - 1), phaseY = y & (phases - 1);
  const Key key{font.get(),
                glyph,
                static_cast<float>(matrix.a),
                static_cast<float>(matrix.b),
                static_cast<float>(matrix.c),
                static_cast<float>(matrix.d),
                static_cast<uint8_t>(phaseY * phases + phaseX)};
  if (const auto found = shapes_.find(key); found != shapes_.end()) {
    placed.shape = &found->second;
    return placed;
  }
  if (bytes_ > mostBytes) clear();
  if (std::find(fonts_.begin(), fonts_.end(), font) == fonts_.end()) fonts_.push_back(font);
  path_.clear();
  polygons_.clear();
  Shape shape;
  const Matrix here{matrix.a, matrix.b, matrix.c, matrix.d, phaseX / double{phases}, phaseY / double{phases}};
  if (font->outline(glyph, path_)) flatten(path_, here, tolerance, polygons_);
  constexpr int most = 1 << 14;
  rasterizer_.fill(polygons_, false, {-most, -most, most, most}, shape);
  bytes_ += shape.bytes() + sizeof(Key) + 64;
  placed.shape = &shapes_.emplace(key, std::move(shape)).first->second;
  return placed;
}

}  // namespace tovk::graphics
