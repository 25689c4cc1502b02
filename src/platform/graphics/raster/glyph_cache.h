/* Caches glyph outlines and rasterized glyphs.
 *
 * Glyph positions are rounded to a quarter of a pixel; for upright text, the vertical position is rounded
 * to a whole pixel. So each glyph needs only a few rasterizations per size. The cache has a budget in
 * bytes and evicts the least recently used font size. A memory purge empties the cache. */
#pragma once

#include <list>
#include <unordered_map>

#include "platform/graphics/image.h"
#include "platform/graphics/raster/rasterizer.h"
#include "platform/graphics/raster/solid_brush.h"
#include "platform/graphics/text.h"
#include "support/not_copied.h"
#include "tovk/bx.h"

namespace tovk::graphics {

/* A small glyph is kept in `stamp` (a coverage bitmap), a large one in `shape` (runs), an empty one in
 * neither. */
struct CachedGlyph {
  uint64_t key = 0; /* glyph id and subpixel position; 0 in a free slot */
  IntRect bounds;
  Stamp stamp;
  std::unique_ptr<Shape> shape;
};

/* An open-addressing hash table that stores glyphs inline, since look-up is the most frequent operation in
 * drawing text. */
class GlyphTable {
 public:
  /* Null when there is none. Pointers are valid until the next insertion. */
  const CachedGlyph* find(uint64_t key) const;
  const CachedGlyph& insert(CachedGlyph glyph);

 private:
  size_t slotOf(uint64_t key) const;
  std::vector<CachedGlyph> slots_;
  size_t count_ = 0;
};

struct PlacedGlyph {
  const CachedGlyph* glyph = nullptr; /* null for an invisible glyph */
  int dx = 0, dy = 0;                 /* added to `glyph->bounds` to give device pixels */
  IntRect bounds() const { return moved(glyph->bounds, dx, dy); }
};

class GlyphCache {
 public:
  /* Create and destroy the thread's cache, when the library starts and stops on that thread. */
  static void start();
  static void stop();
  /* For tests: the size of the cached glyphs. */
  static size_t bytesInUse();

 private:
  friend class CachedOutlines;
  friend class GlyphStrike;

  struct Key {
    const TAVObject* owner;
    float a, b, c, d; /* matrix from ems to pixels; all 0 for the entry that holds a font's outlines */
    friend bool operator==(const Key&, const Key&) = default;
  };
  struct Hash {
    size_t operator()(const Key& key) const;
  };
  struct Entry {
    Key key;
    TAVRef<TAVObject> owner; /* held, so that no other object can reuse its address */
    std::unordered_map<uint32_t, Path> outlines;
    GlyphTable glyphs;
    size_t bytes = 0;
    int users = 0;
  };

  /* Pins an entry against eviction until destruction. */
  class Use : tovk::NotCopied {
   public:
    Use(TAVObject& owner, const Matrix& matrix);
    ~Use() { --entry.users; }
    /* Accounts for `bytes` about to be added to the entry. Making room may clear this entry too. */
    void reserve(size_t bytes);

    GlyphCache& cache;
    Entry& entry;
  };

  Entry& find(TAVObject& owner, const Matrix& matrix);
  /* Evicts entries down to `bytes`; returns whether any was evicted. */
  bool shrinkTo(size_t bytes);
  static BXBool purge(size_t amount, void* cache);

  std::list<Entry> entries_; /* most recently used first */
  std::unordered_map<Key, std::list<Entry>::iterator, Hash> index_;
  size_t bytes_ = 0;
  Rasterizer rasterizer_;
  Polygons polygons_;
  Shape shape_; /* scratch space for the glyph being rasterized */
};

/* The outlines of one font, in ems. */
class CachedOutlines {
 public:
  explicit CachedOutlines(GlyphSource& font);
  /* Returns the glyph's outline, empty when it has none. Valid until the next call. */
  const Path& of(uint32_t glyph);

 private:
  GlyphSource& font_;
  GlyphCache::Use use_;
};

/* One font at one size, for as long as a run of text is painted. */
class GlyphStrike {
 public:
  /* Added to a glyph position before it is rounded down. Positions often lie exactly midway between two
   * steps. With 0.5, floating-point errors would then decide the direction; with a little more, they
   * always round up. */
  static constexpr double roundingOffset = 0.501;

  /* Whether glyphs of this size are cached; larger ones are filled like any path. */
  static bool suits(const Matrix& emToDevice);

  /* Whether glyphs under this matrix are snapped to the nearest whole row of pixels. */
  static bool standsOnWholeRows(const Matrix& emToDevice);

  /* The matrix's translation is ignored. */
  GlyphStrike(GlyphSource& font, const Matrix& emToDevice);
  /* Treats a small stencil mask in memory as a font with the single glyph 0. Bitmap fonts draw their glyphs
   * this way. */
  GlyphStrike(Image& stencil, const Matrix& samplesToDevice);

  /* `origin` is in device space. The result is valid until the next call. */
  PlacedGlyph place(uint32_t glyph, Point origin);
  /* Returns the glyph's coverage as a Shape, valid until the next call. */
  const Shape& shapeOf(const CachedGlyph& glyph);

 private:
  CachedGlyph rasterize(uint32_t glyph, Point origin);

  GlyphSource* font_ = nullptr;
  const Image* stencil_ = nullptr;
  const Matrix matrix_;
  const bool onWholeRows_;
  Shape unpacked_; /* scratch shape for an unpacked stamp */
  GlyphCache::Use use_;
};

}  // namespace tovk::graphics
