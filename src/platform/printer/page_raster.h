/* Rasterizes a recorded page to a whole sheet, and writes it as a PostScript image or as PWG raster. Both
 * return false if a limit kept a part of the page out. */
#pragma once

#include "platform/graphics/ports/display_list.h"
#include "platform/printer/capabilities.h"
#include "support/streams/stream.h"

struct _cups_raster_s;

namespace tovk::printer {

struct RasterSheet {
  Paper paper; /* in portrait orientation */
  int xDPI, yDPI;
  int bitsPerPixel; /* 24: sRGB; 8: gray; 1: black and white */
  const graphics::DisplayListPort& marks;
  graphics::Matrix marksToPixels;
  const char* sides = "one-sided";  /* for PWG raster, which tells it to the printer */
  const char* sheetBack = "normal"; /* how PWG raster is turned, if this is a back side */
};

/* Dithers row `y` to black and white with an 8 by 8 Bayer matrix. A set bit is black. */
void dither(const uint8_t* gray, int width, int y, std::vector<uint8_t>& bits);

/* Writes the sheet as an image operator with its data, for LanguageLevel 2. */
bool writePostScriptImage(BXStmRec& target, const RasterSheet& sheet);

class PWGRasterWriter : tovk::NotCopied {
 public:
  explicit PWGRasterWriter(IOStm target);
  ~PWGRasterWriter();

  bool write(const RasterSheet& sheet);

 private:
  void check(bool succeeded) const;

  const IOStm target_;
  /* Error saved by the write callback, since exceptions must not cross libcups. */
  BXErrorCode writeError_ = 0;
  _cups_raster_s* raster_ = nullptr;
};

}  // namespace tovk::printer
