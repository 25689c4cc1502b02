/* What the two halves of the raster port share: raster_port.cpp makes shapes, raster_paint.cpp puts them on
 * the surface. */
#pragma once

#include "platform/graphics/raster/raster_port.h"

namespace tovk::graphics {

struct RasterPort::Group {
  Surface surface;
  int64_t bytes = 0;
  bool direct = false; /* drawn on the surface below, where that makes no difference */
};

/* The current color, as it meets the present target. */
struct RasterPort::Brush {
  bool isGroup = false;
  uint64_t keep = 0; /* inks that overprinting leaves alone */
  int alpha = 255;
  std::optional<SolidBrush> solid; /* one color, and nothing that needs rows */
  std::vector<uint8_t> color;      /* one color */
  std::unique_ptr<Shader> shader;  /* any other */
  IntRect area;                    /* that the shader was made for */
  std::vector<uint8_t> transfer;   /* tables for each ink, or none */
};

struct RasterPort::Mask {
  PaintRef paint;
  Matrix matrix;
  std::unique_ptr<Shader> shader;
  IntRect area;
};

}  // namespace tovk::graphics
