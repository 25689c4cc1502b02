/* Puts paint on a surface, by the formulas of the PDF imaging model. */
#pragma once

#include "platform/graphics/raster/surface.h"

namespace tovk::graphics {

/* The numbers that callers pass. */
enum class BlendMode {
  normal,
  multiply,
  screen,
  difference,
  darken,
  lighten,
  colorDodge,
  colorBurn,
  exclusion,
  hardLight,
  overlay,
  softLight,
  hue,
  saturation,
  color,
  luminosity
};

/* A product of two parts of 255. */
inline int times(int a, int b) {
  const int v = a * b + 128;
  return (v + (v >> 8)) >> 8;
}

struct PaintRow {
  int x, y, count;       /* within the surface */
  const uint8_t* colors; /* all inks of each pixel */
  const uint8_t* shape;  /* how much of each pixel the mark covers */
  const uint8_t* alpha;  /* that times its opacity */
};

/* `keep` has a bit for each ink that overprinting leaves as it is. */
void composite(Surface& surface, const PaintRow& row, BlendMode blend, uint64_t keep);

/* One color in Normal mode, the common case: each run costs little more than its memory. */
class SolidBrush {
 public:
  /* Whether a surface can be painted this way. */
  static bool suits(const Surface& surface) {
    return !surface.knockout && !surface.shape && surface.inks.space->colorComponents() <= 4;
  }

  SolidBrush(Surface& surface, const uint8_t* color);
  /* The row that the next runs lie in; they must lie within the surface. */
  void moveTo(int y);
  void paint(int x, int count, int alpha);

 private:
  static constexpr int block = 16; /* pixels */
  struct Layer {
    uint8_t* row; /* of pixel 0, which may lie outside */
    int components;
    uint8_t color[block * 4]; /* for a block of pixels */
  };

  void mixAlike(int x, int count, int part);

  Surface& surface_;
  std::vector<Layer> layers_; /* one for each plane */
  uint8_t *alpha_ = nullptr, *ownAlpha_ = nullptr;
};

}  // namespace tovk::graphics
