/* Puts paint on a surface, by the formulas of the PDF imaging model. */
#pragma once

#include "platform/graphics/surface.h"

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

/* One colour in Normal mode, the common case: each run costs little more than its memory. */
class SolidBrush {
 public:
  /* Whether a surface can be painted this way. */
  static bool suits(const Surface& surface) { return !surface.knockout && !surface.shape; }

  SolidBrush(Surface& surface, const uint8_t* color);
  /* The run must lie within the surface. */
  void paint(int x, int y, int count, int alpha);

 private:
  static constexpr int block = 16; /* pixels */

  void overOpaque(const Plane& plane, const uint8_t* pattern, uint8_t* pixels, int count, int alpha);
  void overTransparent(int x, int y, int count, int alpha);

  Surface& surface_;
  std::vector<uint8_t> patterns_; /* for each plane, its components for a block of pixels */
};

}  // namespace tovk::graphics
