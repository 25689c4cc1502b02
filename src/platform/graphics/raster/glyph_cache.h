/* Shapes of glyphs that were drawn before. A glyph is placed to a quarter of a pixel, so that each needs few
 * shapes at a size, and drawing it again costs no more than its pixels. */
#pragma once

#include <unordered_map>

#include "platform/graphics/raster/rasterizer.h"
#include "platform/graphics/text.h"

namespace tovk::graphics {

class GlyphCache {
 public:
  /* The thread's own, from the start of the library there until its stop. */
  static GlyphCache& get();
  static void start();
  static void stop();

  struct Placed {
    const Shape* shape = nullptr; /* counts until the next call; none: nothing to see, or too large to keep */
    int dx = 0, dy = 0;           /* where its pixels go */
    bool tooLarge = false;
  };
  /* The glyph mapped by `matrix` to device space. */
  Placed find(const TAVRef<GlyphSource>& font, uint32_t glyph, const Matrix& matrix, double tolerance);
  void clear();

 private:
  struct Key {
    const GlyphSource* font;
    uint32_t glyph;
    float a, b, c, d;
    uint8_t phase;
    friend bool operator==(const Key&, const Key&) = default;
  };
  struct Hash {
    size_t operator()(const Key& key) const;
  };

  std::unordered_map<Key, Shape, Hash> shapes_;
  std::vector<TAVRef<GlyphSource>> fonts_; /* kept, so that their addresses stay theirs */
  size_t bytes_ = 0;
  Rasterizer rasterizer_;
  Polygons polygons_;
  Path path_;
};

}  // namespace tovk::graphics
