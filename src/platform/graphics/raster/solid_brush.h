/* The fast path for the common case: a constant color in the Normal blend mode. */
#pragma once

#include "platform/graphics/raster/shape.h"
#include "platform/graphics/raster/surface.h"

namespace tovk::graphics {

/* A small shape as a byte of coverage for each pixel, row after row. */
struct Stamp {
  static constexpr int vectorBytes = 16;
  static constexpr int maxWidth = 64; /* pixels */

  /* The width that painting touches, rounded up to whole vectors. */
  static int paddedWidth(const IntRect& bounds) {
    return (bounds.width() + vectorBytes - 1) / vectorBytes * vectorBytes;
  }
  /* The buffer size, including padding for reading a whole vector at the end. */
  static size_t bytes(const IntRect& bounds) {
    return static_cast<size_t>(bounds.width()) * bounds.height() + vectorBytes - 1;
  }

  Stamp() = default;
  /* `bounds` are those of the shape, and at most maxWidth wide. */
  Stamp(const Shape& shape, const IntRect& bounds);
  void toShape(const IntRect& bounds, Shape& shape) const;

  std::unique_ptr<uint8_t[]> coverage;
};

class SolidBrush {
 public:
  /* Whether a surface can be painted this way. */
  static bool suits(const Surface& surface) {
    return !surface.knockout && !surface.shape && surface.inks.space->NumColorComponents() <= maxComponents;
  }

  /* `color` has a byte for each ink of the surface. */
  SolidBrush(Surface& surface, const uint8_t* color, int alpha);

  /* Paints the part of `shape`, moved by whole pixels, that lies in `area` and in `clip`, which may be null.
   * The area must lie within the surface. */
  void paint(const Shape& shape, int dx, int dy, const IntRect& area, const Shape* clip);

  /* Paints the whole stamp into the pixel box `place`, which must lie within the surface. Returns false
   * and paints nothing in these cases: the color or the pixels under it are not opaque; the surface has
   * several planes or is a non-isolated group; `place` is near the surface's right edge. */
  bool paint(const Stamp& stamp, const IntRect& place);

 private:
  static constexpr int maxComponents = 4;
  static constexpr int blockPixels = Stamp::maxWidth;
  struct Layer {
    uint8_t* row; /* address of x = 0 in the current row; may lie outside the surface */
    int components;
    uint8_t color[blockPixels * maxComponents]; /* the color, repeated blockPixels times */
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
