/*
 * Keeps glyph outlines and rasterized glyphs, so that repeated text need not be built again. An
 * entry belongs to a font or stencil plus the linear part of a matrix, and entries form a list
 * with the most recently used first. GlyphStrike::place looks a glyph up in its entry's table; on
 * a miss it rasterizes the outline, charges the memory and inserts the result. A Use pins its
 * entry, while shrinkTo discards unpinned ones from the end of the list. GlyphCache::start must
 * run before anything else here, as the cache is reached through block().
 */
#include "platform/graphics/raster/glyph_cache.h"

#include <bit>
#include <utility>

#include "support/memory.h"
#include "support/thread_block.h"

struct tovk::GlyphState {
  graphics::GlyphCache cache;
};

namespace tovk::graphics {
namespace {

// 2 MiB. This is a soft limit: it is checked before memory is added, and pinned entries may exceed
// it.
constexpr size_t budget = 2 << 20;
constexpr size_t overheadBytes = 128; /* estimated overhead per entry, outline or glyph */
constexpr int32_t purgePriority = 150;
constexpr double largestEm = 200; /* em size in pixels; larger glyphs are not cached */
constexpr double tolerance = 0.1; /* pixels that lines may stray from curves */
// Glyphs are rasterized at quarter-pixel offsets, so one glyph has up to 4 * 4 = 16 images per
// strike.
constexpr int phaseBits = 2, phases = 1 << phaseBits;
// Marks the entry that holds a font's outlines, which do not depend on size. GlyphStrike::suits
// refuses such a matrix, so strikes that pass it do not share this entry.
constexpr Matrix noSize{0, 0, 0, 0, 0, 0};

/* Returns a path with a rectangle for each horizontal run of painted samples in a stencil mask. The path
 * is in image pixels. */
Path outlineOf(const Image& stencil) {
  const IntRect& bounds = stencil.parts.bounds;
  const bool zeroPaints =
      !stencil.parts.decode.empty() && stencil.parts.decode[0].low > stencil.parts.decode[0].high;
  Path outline;
  for (int y = bounds.y0; y < bounds.y1; ++y) {
    const uint8_t* row = stencil.row(y);
    auto paints = [&](int x) {
      // The width test ends a run at the right edge and keeps padding bits out. The leftmost
      // sample is the highest bit: x = 10 tests 0x20 in row[1].
      return x < bounds.width() && ((row[x / 8] & 0x80 >> x % 8) == 0) == zeroPaints;
    };
    for (int x = 0; x < bounds.width(); ++x) {
      if (!paints(x)) continue;
      const int start = x;
      while (paints(x)) ++x;
      outline.rect(bounds.x0 + start, y, bounds.x0 + x, y + 1);
    }
  }
  return outline;
}

}  // namespace

/* ---- The table of glyphs ---- */

/* Returns the slot that holds `key`, or the free slot where it would be inserted. */
inline size_t GlyphTable::slotOf(uint64_t key) const {
  // The number of slots is a power of two, so the mask replaces a modulo. A key of 0 means a free
  // slot, and since insert() keeps at least half of them free, the probing ends.
  const size_t mask = slots_.size() - 1;
  size_t slot = key * 0x9E3779B97F4A7C15 >> 40 & mask;
  while (slots_[slot].key != key && slots_[slot].key != 0) slot = (slot + 1) & mask;
  return slot;
}

inline const CachedGlyph* GlyphTable::find(uint64_t key) const {
  if (slots_.empty()) return nullptr;
  const CachedGlyph& found = slots_[slotOf(key)];
  return found.key == key ? &found : nullptr;
}

// The key must not be in the table yet, or it would be counted twice. Growing moves the glyphs, so
// pointers from find() and earlier insertions hold only until the next insertion.
const CachedGlyph& GlyphTable::insert(CachedGlyph glyph) {
  if (2 * count_ >= slots_.size()) {
    std::vector<CachedGlyph> old(std::max<size_t>(2, 2 * slots_.size()));
    old.swap(slots_);
    // Each glyph needs a new slot because the mask has changed with the size.
    for (CachedGlyph& kept : old)
      if (kept.key != 0) slots_[slotOf(kept.key)] = std::move(kept);
  }
  ++count_;
  return slots_[slotOf(glyph.key)] = std::move(glyph);
}

/* ---- The cache ---- */

void GlyphCache::start() {
  auto state = std::make_unique<GlyphState>();
  // The state stays owned by the unique_ptr until the purge procedure is registered, and only then
  // is it published in block().
  BXMemoryPurgeProcAdd(purge, &state->cache, purgePriority);
  block().glyphs = state.release();
}

void GlyphCache::stop() {
  // The procedure is removed before the cache is deleted, since a later purge would use freed
  // memory. Calling stop() twice is harmless, as the pointer is null by then.
  if (block().glyphs) BXMemoryPurgeProcRemove(purge, &block().glyphs->cache);
  delete std::exchange(block().glyphs, nullptr);
}

size_t GlyphCache::bytesInUse() { return block().glyphs->cache.bytes_; }

// Ignores the requested size and frees every entry that is not in use; the result tells whether
// that gave back memory.
BXBool GlyphCache::purge(size_t, void* cache) { return static_cast<GlyphCache*>(cache)->shrinkTo(0); }

size_t GlyphCache::Hash::operator()(const Key& key) const {
  /* Adding 0 turns -0 into +0. */
  auto bits = [](float value) { return uint64_t{std::bit_cast<uint32_t>(value + 0.0f)}; };
  uint64_t hash = std::bit_cast<uintptr_t>(key.owner);
  for (const uint64_t part : {bits(key.a) << 32 | bits(key.b), bits(key.c) << 32 | bits(key.d)}) {
    hash = (hash ^ part) * 0x9E3779B97F4A7C15;
    // Multiplication carries bits only upwards, so the high half is folded back into the low one.
    hash ^= hash >> 32;
  }
  return hash;
}

// The translation is not part of the key, so text at different positions shares an entry. The
// returned entry is not pinned yet; Use does that.
GlyphCache::Entry& GlyphCache::find(TAVObject& owner, const Matrix& matrix) {
  const Key key{&owner, static_cast<float>(matrix.a), static_cast<float>(matrix.b),
                static_cast<float>(matrix.c), static_cast<float>(matrix.d)};
  if (!entries_.empty() && entries_.front().key == key) return entries_.front();
  if (const auto found = index_.find(key); found != index_.end()) {
    entries_.splice(entries_.begin(), entries_, found->second);
    return entries_.front();
  }
  // Must come before the new entry is added, which has no users yet and could be evicted itself.
  shrinkTo(budget);
  // The entry is built in a list of its own. If indexing it fails, the cache is unchanged;
  // splicing then moves the node without invalidating the stored iterator.
  std::list<Entry> made;
  made.push_back({.key = key, .owner = &owner, .bytes = overheadBytes});
  index_.emplace(key, made.begin());
  entries_.splice(entries_.begin(), made);
  bytes_ += overheadBytes;
  return entries_.front();
}

bool GlyphCache::shrinkTo(size_t bytes) {
  const size_t before = bytes_;
  for (auto entry = entries_.end(); bytes_ > bytes && entry != entries_.begin();) {
    // Steps back before looking, since the loop starts at end() and erase() returns the entry
    // after the erased one.
    if ((--entry)->users > 0) continue;
    bytes_ -= entry->bytes;
    // The index goes first, because the key is read from the list node.
    index_.erase(entry->key);
    entry = entries_.erase(entry);
  }
  return bytes_ < before;
}

GlyphCache::Use::Use(TAVObject& owner, const Matrix& matrix)
    : cache(block().glyphs->cache), entry(cache.find(owner, matrix)) {
  ++entry.users;
}

// Call this before storing the new data: it may empty this entry, which ends all references to its
// outlines and glyphs. Being pinned, the entry cannot be evicted, so clearing it is the way to
// bring it back under the budget.
void GlyphCache::Use::reserve(size_t bytes) {
  cache.shrinkTo(budget);
  if (entry.bytes > budget) {
    entry.outlines.clear();
    entry.glyphs = {};
    cache.bytes_ -= std::exchange(entry.bytes, 0);
  }
  entry.bytes += bytes + overheadBytes;
  cache.bytes_ += bytes + overheadBytes;
}

/* ---- Outlines ---- */

CachedOutlines::CachedOutlines(GlyphSource& font) : font_(font), use_(font, noSize) {}

const Path& CachedOutlines::of(uint32_t glyph) {
  auto& outlines = use_.entry.outlines;
  if (const auto found = outlines.find(glyph); found != outlines.end()) return found->second;
  Path outline;
  // A glyph without an outline is stored as an empty path, so the font is not asked again.
  if (!font_.outline(glyph, outline)) outline.clear();
  use_.reserve(outline.points.size() * sizeof(Point) + outline.steps.size());
  return outlines.emplace(glyph, outline).first->second; /* copying drops the vectors' spare capacity */
}

/* ---- Shapes ---- */

bool GlyphStrike::suits(const Matrix& m) {
  const double across = m.a * m.a + m.b * m.b, down = m.c * m.c + m.d * m.d;
  // Compares squared lengths to avoid square roots. An em of exactly 200 pixels is already too
  // large, and NaN fails every comparison.
  return across < largestEm * largestEm && down < largestEm * largestEm && across + down > 1e-12;
}

bool GlyphStrike::standsOnWholeRows(const Matrix& m) {
  constexpr double largestSize = 64; /* em size in pixels */
  // With b == 0 the baseline is parallel to the pixel rows, so rounding y moves all glyphs of a
  // line alike.
  return m.b == 0 && std::fabs(m.d) < largestSize && suits(m);
}

GlyphStrike::GlyphStrike(GlyphSource& font, const Matrix& emToDevice)
    : font_(&font),
      matrix_(emToDevice),
      onWholeRows_(standsOnWholeRows(emToDevice)),
      use_(font, emToDevice) {}

/* Unlike text, a stencil mask is not snapped to whole pixel rows. The stencil's origin is not on the
 * baseline, so snapping would give the letters uneven baselines. */
GlyphStrike::GlyphStrike(Image& stencil, const Matrix& samplesToDevice)
    : stencil_(&stencil), matrix_(samplesToDevice), onWholeRows_(false), use_(stencil, samplesToDevice) {}

PlacedGlyph GlyphStrike::place(uint32_t glyph, Point origin) {
  // Written as a negation so that NaN is rejected too.
  if (!(std::fabs(origin.x) < farAway && std::fabs(origin.y) < farAway)) return {};
  /* `nearest` adds this bias to make its value positive, so that the cast rounds down without a call of
   * floor. */
  constexpr int64_t bias = int64_t{1} << 32;
  auto nearest = [](double value) { return static_cast<int64_t>(value + (bias + roundingOffset)) - bias; };
  const int64_t x = nearest(origin.x * phases);
  // On whole rows y is a multiple of 4, which leaves phaseY at 0 and reduces the images per glyph
  // to 4.
  const int64_t y = onWholeRows_ ? nearest(origin.y) * phases : nearest(origin.y * phases);
  // The low two bits are the phase and the rest is the pixel, for negative positions too: 41 is
  // pixel 10, phase 1, and -1 is pixel -1, phase 3.
  const int phaseX = x & (phases - 1), phaseY = y & (phases - 1);
  // Adding 1 keeps the key from being 0, the mark of a free slot. Glyph 5 with phases x = 1 and y
  // = 2 has the key (5 * 4 + 2) * 4 + 1 + 1 = 90.
  const uint64_t key = (uint64_t{glyph} * phases + phaseY) * phases + phaseX + 1;

  const CachedGlyph* found = use_.entry.glyphs.find(key);
  if (!found) [[unlikely]] {
    CachedGlyph made = rasterize(glyph, Point{double(phaseX), double(phaseY)} * (1.0 / phases));
    made.key = key;
    use_.reserve(made.shape ? made.shape->bytes() : Stamp::bytes(made.bounds));
    found = &use_.entry.glyphs.insert(std::move(made));
  }
  // Blank glyphs such as spaces are cached as well, but there is nothing to place.
  if (found->bounds.empty()) return {};
  return {found, static_cast<int>(x >> phaseBits), static_cast<int>(y >> phaseBits)};
}

CachedGlyph GlyphStrike::rasterize(uint32_t glyph, Point origin) {
  GlyphCache& cache = use_.cache;
  // The matrix's own translation is replaced by the phase, so the image can be reused at any
  // pixel.
  const Matrix toPixels{matrix_.a, matrix_.b, matrix_.c, matrix_.d, origin.x, origin.y};
  // The polygons, the rasterizer and the shape are scratch space shared by all strikes of the
  // cache, so the result must be copied out of them.
  cache.polygons_.clear();
  if (stencil_)
    flatten(outlineOf(*stencil_), toPixels, tolerance, cache.polygons_);
  else
    flatten(CachedOutlines(*font_).of(glyph), toPixels, tolerance, cache.polygons_);
  constexpr int reach = 1 << 12; /* the glyph is clipped this many pixels from its origin */
  cache.rasterizer_.fill(cache.polygons_, false, {-reach, -reach, reach, reach}, cache.shape_);
  CachedGlyph made{.bounds = cache.shape_.bounds()};
  // Shapes too wide for a stamp are kept as a Shape; empty ones get neither.
  if (made.bounds.width() > Stamp::maxWidth)
    made.shape = std::make_unique<Shape>(cache.shape_);
  else if (!made.bounds.empty())
    made.stamp = Stamp(cache.shape_, made.bounds);
  return made;
}

// The result may be `unpacked_`, which the next call overwrites.
const Shape& GlyphStrike::shapeOf(const CachedGlyph& glyph) {
  if (glyph.shape) return *glyph.shape;
  glyph.stamp.toShape(glyph.bounds, unpacked_);
  return unpacked_;
}

}  // namespace tovk::graphics
