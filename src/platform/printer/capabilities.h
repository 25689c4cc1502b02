/* What a printer can do, and what a client asks of it. */
#pragma once

#include <string>

#include "platform/graphics/geometry.h"

namespace tovk::printer {

struct PrinterSettings {
  bool landscape = false;
  bool monochrome = false;
  int paperWidth = 0; /* in tenths of a millimeter, as the next; 0: the printer's default */
  int paperLength = 0;
  int scale = 100; /* percent */
};

/* A sheet, in points. The origin is its top left corner. */
struct Paper {
  double width = 612;
  double height = 792;
  graphics::Rect printable = {0, 0, 612, 792};

  static Paper borderless(double width, double height) { return {width, height, {0, 0, width, height}}; }
};

/* The defaults are for a printer that does not tell. */
struct Capabilities {
  std::string model;
  bool postScript = true;
  bool raster = true; /* PWG raster */
  int xDPI = 300;
  int yDPI = 300;
  int bitsPerPixel = 24; /* 1, 8 or 24 */
  Paper paper;
};

}  // namespace tovk::printer
