/* Printer capabilities, and the settings that a client requests. */
#pragma once

#include <string>

#include "platform/graphics/geometry.h"

namespace tovk::printer {

struct PrinterSettings {
  bool landscape = false;
  bool monochrome = false;
  int paperWidth = 0; /* width and length in tenths of a millimeter; 0: the printer's default */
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

/* The default values apply when the printer does not report its own. */
struct Capabilities {
  std::string model;
  bool postScript = true;
  bool raster = true; /* PWG raster */
  /* The sides that a job is printed on by default, and how raster of back sides is turned. These are the IPP
   * values of `sides` and `pwg-raster-document-sheet-back`. */
  std::string sides = "one-sided";
  std::string sheetBack = "normal";
  int xDPI = 300;
  int yDPI = 300;
  int bitsPerPixel = 24; /* 1, 8 or 24 */
  Paper paper;

  bool twoSided() const { return sides.starts_with("two-sided"); }
};

}  // namespace tovk::printer
