/* One color in Normal mode, the common case: each run and each glyph costs little more than its memory. */
#pragma once

#include "platform/graphics/raster/shape.h"
#include "platform/graphics/raster/surface.h"

namespace tovk::graphics {

/* A small shape as bytes that lie like the pixels they will be mixed into: the coverage once for each
 * component, in rows that are padded with 0 to whole vectors. */
struct Stamp {
  static constexpr int vectorBytes = 16;
  static constexpr int maxWidth = 64; /* pixels */

  Stamp() = default;
  /* `bounds` are those of the shape, and at most maxWidth wide. */
  Stamp(const Shape& shape, const IntRect& bounds, int components);

  int components = 0;
  int rowBytes = 0;
  std::vector<uint8_t> coverage;
};

class SolidBrush {
 public:
  /* Whether a surface can be painted this way. */
  static bool suits(const Surface& surface) {
    return !surface.knockout && !surface.shape && surface.inks.space->colorComponents() <= maxComponents;
  }

  /* `color` has a byte for each ink of the surface. */
  SolidBrush(Surface& surface, const uint8_t* color, int alpha);

  /* Paints the part of `shape`, moved by whole pixels, that lies in `area` and in `clip`, which may be null.
   * The area must lie within the surface. */
  void paint(const Shape& shape, int dx, int dy, const IntRect& area, const Shape* clip);

  /* The components that a stamp must have; 0 when this brush cannot use any. */
  int stampComponents() const;
  /* Paints the whole stamp at `place`, which lies within the surface. Returns false, and paints nothing,
   * where that cannot be done: at the right edge of the surface, and over pixels that are not opaque. */
  bool paint(const Stamp& stamp, const IntRect& place);

 private:
  static constexpr int maxComponents = 4;
  static constexpr int blockPixels = Stamp::maxWidth;
  struct Layer {
    uint8_t* row; /* of pixel 0, which may lie outside */
    int components;
    uint8_t color[blockPixels * maxComponents]; /* repeated for a block of pixels */
  };

  template <int components>
  void paintOpaquePlane(const Shape& shape, int dx, int dy, const IntRect& area, const Shape* clip);
  void paintRun(int x, int y, int count, int alpha);
  void mixAlike(int x, int count, int part);

  Surface& surface_;
  const int alpha_;
  std::vector<Layer> layers_; /* one for each plane */
};

}  // namespace tovk::graphics
