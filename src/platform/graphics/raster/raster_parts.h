/* Internal types of RasterPort. raster_port.cpp and raster_text.cpp make shapes; raster_paint.cpp paints
 * them on the surface. */
#pragma once

#include "platform/graphics/raster/raster_port.h"
#include "platform/graphics/raster/solid_brush.h"

namespace tovk::graphics {

struct RasterPort::Group {
  Surface surface;
  int64_t bytes = 0;
  bool direct = false; /* no surface of its own: content is painted on the one below */
};

/* The current color, prepared for the current target surface. */
struct RasterPort::Brush {
  uint64_t serial = 0;    /* colorSerial of the state that it was made from */
  uint32_t smoothing = 0; /* the anti-aliasing options that `shader` was made with */
  bool isGroup = false;
  uint64_t keep = 0; /* a bit for each ink that overprinting leaves unchanged */
  int alpha = 255;
  std::optional<SolidBrush> solid; /* for a constant color that needs no general compositing */
  std::vector<uint8_t> color;      /* a byte per ink; empty unless the paint is a constant color */
  std::unique_ptr<Shader> shader;  /* null for a constant color */
  IntRect area;                    /* the area that the shader was made for */
  std::vector<uint8_t> transfer;   /* a transfer table per ink; may be empty */
};

/* Caches the color converters and transfer tables, which are costly to rebuild for every color. */
struct RasterPort::ColorCache {
  struct KeptConverter {
    ColorSpaceRef from, to;
    ColorOptions options;
    std::unique_ptr<Converter> converter;
  };
  const Converter& converter(const ColorSpaceRef& from, const Inks& to, const ColorOptions& options);
  /* Returns a 256-byte table for each ink; empty when all functions are null. */
  const std::vector<uint8_t>& transferTables(const FunctionList& functions, const Surface& surface);

  std::vector<KeptConverter> converters;
  FunctionList transfer;
  ColorSpaceRef transferSpace;
  std::vector<uint8_t> tables;
};

struct RasterPort::Mask {
  PaintRef paint;
  Matrix matrix;
  std::unique_ptr<Shader> shader;
  IntRect area;
};

}  // namespace tovk::graphics
