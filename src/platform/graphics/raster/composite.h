/* Puts paint on a surface, by the formulas of the PDF imaging model. */
#pragma once

#include "platform/graphics/raster/pixel_rows.h"
#include "platform/graphics/raster/surface.h"

namespace tovk::graphics {

/* The values are part of the interface. */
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

struct PaintRow {
  int x, y, count;       /* a span of pixels, which must lie within the surface */
  const uint8_t* colors; /* all inks of each pixel */
  const uint8_t* shape;  /* how much of each pixel the mark covers */
  const uint8_t* alpha;  /* the shape times the opacity */
};

/* `keep` has a bit for each ink that overprinting leaves as it is. */
void composite(Surface& surface, const PaintRow& row, BlendMode blend, uint64_t keep);

}  // namespace tovk::graphics
