/*
 * Draws a recorded page into bands of pixels and passes the rows to one of two encoders.
 * forEachRow makes the bands and has play() replay the whole display list into each of them, so
 * memory stays bounded at the price of time. Its callback turns a row into hexadecimal text inside
 * a PostScript program, or hands it to libcups. A result of false starts in play() and travels up
 * unchanged; other failures raise.
 */
#include "platform/printer/page_raster.h"

#include "platform/graphics/raster/raster_port.h"
#include "platform/printer/cups.h"
#include "support/limits.h"
#include "support/streams/tokens.h"

namespace tovk::printer {
namespace {

using graphics::ColorSpace;

constexpr size_t bandBytes = 16 << 20;

/* Returns false if a limit kept something out. The band's space must be calibrated: device colors would be
 * converted by the formulas of the PDF standard, which make CMYK colors garish. */
bool play(const RasterSheet& sheet, const graphics::Matrix& turned, graphics::Surface band) {
  const auto port = TAVMake<graphics::RasterPort>(std::move(band));
  port->Concat(turned);
  // The printable area is given in points of the sheet, so it is scaled here. The clip must be set
  // before marksToPixels is added, which applies to the marks alone.
  const graphics::Rect printable =
      graphics::Matrix{sheet.xDPI / 72.0, 0, 0, sheet.yDPI / 72.0, 0, 0}.map(sheet.paper.printable);
  port->Rectangle(printable.x0, printable.y0, printable.x1, printable.y1);
  port->Clip();
  port->NewPath();
  port->Concat(sheet.marksToPixels);
  sheet.marks.PlayDisplayList(*port);
  // Only err::tooComplex is tolerated and becomes the result false. Any other error of the port is
  // raised.
  const auto failure = static_cast<BXErrorCode>(port->GetTAVError().GetID());
  require(!port->HasError() || failure == err::tooComplex, failure);
  return !port->HasError();
}

/* Calls take(row) for all rows from the top, drawing them band by band. `turned` maps the sheet's pixels to
 * those of the rows. Returns whether all is there. */
template <class Take>
bool forEachRow(const RasterSheet& sheet, const graphics::Matrix& turned, int width, int height,
                Take&& take) {
  // Black and white sheets are drawn in gray as well, and dithered row by row afterwards.
  const int components = sheet.bitsPerPixel == 24 ? 3 : 1;
  const size_t rowBytes = static_cast<size_t>(width) * static_cast<size_t>(components);
  require(width > 0 && height > 0 && rowBytes <= limits::sampleRowBytes, err::outOfRange);
  // A colored row of 5100 pixels has 15300 bytes, which makes bands of 1096 rows. The lower bound
  // of 1 keeps the loop moving if a single row exceeds bandBytes.
  const int bandRows = std::clamp(static_cast<int>(bandBytes / rowBytes), 1, height);
  const graphics::ColorSpaceRef space =
      ColorSpace::calibrated(components == 3 ? color::Profile::sRgb() : color::Profile::sGray());
  std::vector<uint8_t> pixels, bits;
  bool isWhole = true;
  for (int top = 0; top < height; top += bandRows) {
    const int bottom = std::min(top + bandRows, height);
    // Paper is white where nothing is drawn, and the buffer still holds the previous band.
    pixels.assign(rowBytes * static_cast<size_t>(bandRows), 255);
    graphics::Surface band;
    // The bounds are in rows of the whole sheet, so the same matrices serve all bands.
    band.bounds = {0, top, width, bottom};
    band.inks.space = space;
    band.colors = {{pixels.data(), static_cast<ptrdiff_t>(rowBytes), components}};
    // With && instead, a band that follows an incomplete one would not be drawn at all.
    isWhole &= play(sheet, turned, std::move(band));
    for (int y = top; y < bottom; ++y) {
      const std::span row(&pixels[static_cast<size_t>(y - top) * rowBytes], rowBytes);
      // Takes the row number within the sheet, not within the band, so that the pattern continues
      // across bands.
      if (sheet.bitsPerPixel == 1) dither(row.data(), width, y, bits);
      take(sheet.bitsPerPixel == 1 ? std::span(bits) : row);
    }
  }
  return isWhole;
}

/* Writes a row in RunLengthDecode format, as hexadecimal digits. Most of a page is long runs of white. */
void writeRuns(BXStmRec& target, std::span<const uint8_t> row) {
  constexpr size_t longestRun = 128, bytesInLine = 100;
  size_t written = 0;
  const auto put = [&](size_t byte) {
    target.PutByte("0123456789ABCDEF"[byte >> 4]);
    target.PutByte("0123456789ABCDEF"[byte & 15]);
    if (++written % bytesInLine == 0) target.PutByte('\n');
  };
  // Runs end with the row. FF FF FF FF 00 80 becomes FD FF (257 - 4, then the byte) and 01 00 80
  // (2 - 1, then both bytes). The first byte equals itself, so count is at least 1 and each turn
  // consumes something.
  while (!row.empty()) {
    const auto piece = row.first(std::min(row.size(), longestRun));
    size_t count = static_cast<size_t>(
        std::ranges::find_if(piece, [&](uint8_t byte) { return byte != row[0]; }) - piece.begin());
    if (count > 1) {
      put(257 - count);
      put(row[0]);
    } else {
      // Extends the literal piece until three equal bytes follow. A mere pair stays inside, since
      // a run of its own would save nothing: 01 02 02 03 becomes 03 01 02 02 03.
      while (count < piece.size() &&
             !(count + 2 < row.size() && row[count] == row[count + 1] && row[count] == row[count + 2]))
        ++count;
      put(count - 1);
      for (uint8_t byte : row.first(count)) put(byte);
    }
    row = row.subspan(count);
  }
  target.PutByte('\n');
}

}  // namespace

// Interleaves the low three bits of x ^ y and y, lowest first, into a rank from 0 to 63. At x = 1,
// y = 0 the rank is 32 and the threshold 130, so gray 128 turns black; at x = 0 the threshold is 2
// and it stays white. Thresholds end at 254, so 0 is always black and 255 never.
void dither(const uint8_t* gray, int width, int y, std::vector<uint8_t>& bits) {
  bits.assign((static_cast<size_t>(width) + 7) / 8, 0);
  for (int x = 0; x < width; ++x) {
    int rank = 0;
    for (int bit = 0; bit < 3; ++bit) rank = rank << 2 | ((x ^ y) >> bit & 1) << 1 | (y >> bit & 1);
    if (gray[x] < rank * 4 + 2) bits[static_cast<size_t>(x / 8)] |= static_cast<uint8_t>(0x80 >> x % 8);
  }
}

bool writePostScriptImage(BXStmRec& target, const RasterSheet& sheet) {
  const int width = static_cast<int>(sheet.paper.width * sheet.xDPI / 72);
  const int height = static_cast<int>(sheet.paper.height * sheet.yDPI / 72);
  const bool colored = sheet.bitsPerPixel == 24;
  // Makes one unit a pixel, with the origin at the top left and y downwards. Hence the ImageMatrix
  // below can be the identity.
  StmPrintf(target, "gsave 0 %F translate 72 %d div -72 %d div scale /Device%s setcolorspace\n",
            sheet.paper.height, sheet.xDPI, sheet.yDPI, colored ? "RGB" : "Gray");
  // The braces make the interpreter read the whole procedure before it runs. By then currentfile
  // stands at the image data behind `exec`.
  StmPrintf(
      target,
      "{ currentfile /ASCIIHexDecode filter << /ImageType 1 /Width %d /Height %d /BitsPerComponent %d\n",
      width, height, std::min(sheet.bitsPerPixel, 8));
  // `3 index` fetches the hexadecimal filter from below the two references to the dictionary. The
  // filter itself stays on the stack for flushfile, which skips what `image` left unread. One bit
  // per pixel needs the reversed Decode, because a set bit is black.
  StmPrintf(target,
            "/Decode [%s] /ImageMatrix matrix >> dup /DataSource 3 index /RunLengthDecode filter put\n",
            colored                   ? "0 1 0 1 0 1"
            : sheet.bitsPerPixel == 1 ? "1 0"
                                      : "0 1");
  StmWriteCString(target, "image flushfile } exec\n");
  const bool isWhole =
      forEachRow(sheet, {}, width, height, [&](std::span<const uint8_t> row) { writeRuns(target, row); });
  // 80 ends the run-length data and > the hexadecimal data. Without them the filters would swallow
  // the PostScript that follows.
  StmWriteCString(target, "80>\ngrestore\n");
  return isWhole;
}

PWGRasterWriter::PWGRasterWriter(IOStm target) : target_(std::move(target)) {
  // libcups gets the address of this object, so the object must stay where it is while raster_ is
  // open.
  const auto take = [](void* writer, unsigned char* bytes, size_t size) -> ssize_t {
    auto& self = *static_cast<PWGRasterWriter*>(writer);
    self.writeError_ = attempt([&] { self.target_->Write(bytes, size); });
    return self.writeError_ ? -1 : static_cast<ssize_t>(size);
  };
  raster_ = cups().cupsRasterOpenIO(take, this, CUPS_RASTER_WRITE_PWG);
  check(raster_ != nullptr);
}

PWGRasterWriter::~PWGRasterWriter() { cups().cupsRasterClose(raster_); }

// An error saved by the callback tells more than the failed libcups call, so it takes precedence.
void PWGRasterWriter::check(bool succeeded) const {
  require(succeeded, writeError_ ? writeError_ : err::writeError);
}

bool PWGRasterWriter::write(const RasterSheet& sheet) {
  pwg_media_t* media = cups().pwgMediaForSize(cupsUnits(sheet.paper.width), cupsUnits(sheet.paper.height));
  const char* type = sheet.bitsPerPixel == 24 ? "srgb_8" : sheet.bitsPerPixel == 8 ? "sgray_8" : "black_1";
  cups_page_header2_t header;
  check(media && cups().cupsRasterInitPWGHeader(&header, media, type, sheet.xDPI, sheet.yDPI, sheet.sides,
                                                sheet.sheetBack));
  check(cups().cupsRasterWriteHeader2(raster_, &header));
  // The pixel size comes from the header, not from the paper, since libcups expects rows of just
  // the length announced there.
  const int width = static_cast<int>(header.cupsWidth), height = static_cast<int>(header.cupsHeight);
  /* Each is 1, or -1 in a mirrored direction. */
  const int across = static_cast<int>(header.cupsInteger[CUPS_RASTER_PWG_CrossFeedTransform]);
  const int down = static_cast<int>(header.cupsInteger[CUPS_RASTER_PWG_FeedTransform]);
  // Mirroring needs a shift too: with across = -1 and a width of 5100, x becomes 5100 - x and
  // stays on the sheet.
  const graphics::Matrix turned = {
      1.0 * across, 0, 0, 1.0 * down, across < 0 ? 1.0 * width : 0, down < 0 ? 1.0 * height : 0};
  return forEachRow(sheet, turned, width, height, [&](std::span<uint8_t> row) {
    check(cups().cupsRasterWritePixels(raster_, row.data(), static_cast<unsigned>(row.size())) == row.size());
  });
}

}  // namespace tovk::printer
