/* A recorded page as the rows of pixels of a whole sheet, and the two formats in which printers take them. */
#pragma once

#include "platform/graphics/ports/display_list.h"
#include "platform/printer/capabilities.h"
#include "support/streams/stream.h"

struct _cups_raster_s;

namespace tovk::printer {

struct RasterSheet {
  Paper paper; /* upright */
  int xDPI, yDPI;
  int bitsPerPixel; /* 24: sRGB; 8: gray; 1: ink */
  const graphics::DisplayListPort& marks;
  graphics::Matrix marksToPixels;
};

/* Row `y` in black and white, by a Bayer matrix of 8 by 8. A set bit is ink. */
void dither(const uint8_t* gray, int width, int y, std::vector<uint8_t>& bits);

/* Writes the sheet as an image operator with its data, for LanguageLevel 2. */
void writePostScriptImage(BXStmRec& target, const RasterSheet& sheet);

class PWGRasterWriter {
 public:
  explicit PWGRasterWriter(IOStm target);
  ~PWGRasterWriter();
  PWGRasterWriter(const PWGRasterWriter&) = delete;
  PWGRasterWriter& operator=(const PWGRasterWriter&) = delete;

  void write(const RasterSheet& sheet);

 private:
  void check(bool succeeded) const;

  const IOStm target_;
  BXErrorCode writeError_ = 0; /* raised under libcups, which lets no exception through */
  _cups_raster_s* raster_ = nullptr;
};

}  // namespace tovk::printer
