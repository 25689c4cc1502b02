/*
 * Builds an EPS file with a TIFF preview. EPSPreviewWrite has the page drawn into an RGB buffer,
 * from which it derives a strip of palette indexes and a one-bit mask. TIFFWriter stores each
 * strip with its own directory and links the two directories. The header comes first in the file
 * but holds the preview's offset and length, so the whole TIFF is built in memory before anything
 * is written.
 */
#include "printing/printers/eps_preview.h"

#include "graphics/drawing/page_drawing.h"
#include "graphics/drawing/pixel_buffer.h"
#include "graphics/error_codes.h"
#include "graphics/interpreter/bounds.h"
#include "printing/job/params.h"
#include "printing/pages/page.h"
#include "printing/printers/raster_page.h"
#include "support/files/error_codes.h"
#include "tovk/pd/pages.h"

namespace tovk {
namespace {

using Bytes = Vector<uint8_t>;

constexpr double largestSide = 4096; /* limit for the preview's width and height, in pixels */

/* Appends `value` as `size` little-endian bytes, the byte order of both the EPS header and the TIFF file. */
void append(Bytes& bytes, size_t size, size_t value) {
  for (size_t i = 0; i < size; ++i) bytes.push_back(static_cast<uint8_t>(value >> 8 * i));
}

/* ---- The picture ---- */

struct Preview {
  size_t width, height;
  // Three bytes for each pixel, rows from top to bottom without padding.
  Bytes rgb;
};

/* Renders what the bounding box of the EPS file holds, at 72 dpi, or less if a side would exceed
 * `largestSide`. */
Preview drawPreview(PDPage page, PrintClientRec& client) {
  const PrintParamsRec& params = *client.params;
  const double unit = PDPageGetUserUnitSize(page);
  const graphics::Matrix upright = PSPageRotationMatrix(page).value_or(graphics::Matrix{});
  const graphics::Rect box = pageBoundingBox(page, client).normalized();
  // A box of 8192 by 2048 gets scale 0.5 and becomes 4096 by 1024 pixels. A smaller box is never
  // enlarged.
  const double scale = std::min(1.0, largestSide / std::max(box.width(), box.height()));
  // At least one pixel, since a very narrow box could round to zero.
  const int width = std::max(1, static_cast<int>(box.width() * scale + 0.5));
  const int height = std::max(1, static_cast<int>(box.height() * scale + 0.5));
  Preview preview = {static_cast<size_t>(width), static_cast<size_t>(height), {}};
  // Starts out white, so whatever the page leaves unpainted stays out of the mask.
  preview.rgb.assign(preview.width * preview.height * 3, 255);

  const CQELRasterPort port =
      newMemoryPort({preview.rgb.data(), {0, 0, width, height}, preview.width * 3, qel::ColorSpace::rgb});
  require(static_cast<bool>(port), err::noRasterPort);
  // Goes from page units to points, turns the page upright, then flips y so that the box's top
  // left corner lands on pixel (0, 0). With box (10, 20, 110, 220) and scale 1, the point (110,
  // 20) lands on (100, 200).
  port->SetMatrix(graphics::Matrix{unit, 0, 0, unit, 0, 0} * upright *
                  graphics::Matrix{scale, 0, 0, -scale, -box.x0 * scale, box.y1 * scale});
  RunOptions options = {.port = port, .flags = kPDDrawForPrinting | kPDDrawNeverComposite};
  if (params.annotMode == kPDPrintAllAnnots) options.flags |= kPDDrawAnnotations;
  if (params.annotMode == kPDPrintStampsAndFields) options.flags |= kPDDrawStamps;
  if (params.pageArea) options.bounds = toRect(*params.pageArea);
  const OCContextHolder ocContext = printingOCContext(PDPageGetDoc(page), params.ocContext);
  options.ocContext = ocContext.get();
  const Sheet sheet = ComputePrintPageMatrix(page, client);
  const graphics::Matrix toPoints = {unit, 0, 0, unit, 0, 0};
  // The printed area is in points but the page is drawn in its own units, hence the inverse. With
  // a unit of 2, 200 points become 100 units.
  placeOnSheet(options, toPoints.inverse()->map(printedArea(page, params)), {sheet.width, sheet.height},
               toPoints * sheet.fromPage);
  PDPageDrawContentsCore(page, options);
  return preview;
}

/* The palette is a cube of six steps for each component, with white as its last color, and 40 more grays. */
constexpr int steps = 6, cubeColors = steps * steps * steps, grays = 256 - cubeColors;

int paletteComponent(int index, int component) {
  if (index >= cubeColors) return (index - cubeColors) * 255 / (grays - 1);
  // Red counts 36, green 6 and blue 1. Index 51 is 1 * 36 + 2 * 6 + 3, which gives the components
  // 51, 102 and 153.
  const int place[] = {steps * steps, steps, 1};
  return index / place[component] % steps * 255 / (steps - 1);
}

uint8_t paletteIndex(const uint8_t* rgb) {
  const auto nearest = [](int value, int count) { return (value * (count - 1) + 127) / 255; };
  // White is left to the cube, where it gets index 215. Other grays use the finer ramp: 128
  // becomes step 20, index 236, which shows as 130.
  const bool isGray = rgb[0] == rgb[1] && rgb[1] == rgb[2] && rgb[0] != 255;
  if (isGray) return static_cast<uint8_t>(cubeColors + nearest(rgb[0], grays));
  return static_cast<uint8_t>((nearest(rgb[0], steps) * steps + nearest(rgb[1], steps)) * steps +
                              nearest(rgb[2], steps));
}

Bytes indexedStrip(const Preview& preview) {
  Bytes strip(preview.width * preview.height);
  for (size_t i = 0; i < strip.size(); ++i) strip[i] = paletteIndex(&preview.rgb[i * 3]);
  return strip;
}

/* Returns one bit for each pixel, which is set unless the pixel is white. */
Bytes maskStrip(const Preview& preview) {
  // Each row starts on a new byte, so 10 pixels take 2 bytes. The leftmost pixel is the highest
  // bit.
  const size_t rowBytes = (preview.width + 7) / 8;
  Bytes strip(rowBytes * preview.height);
  const uint8_t* rgb = preview.rgb.data();
  for (size_t y = 0; y < preview.height; ++y) {
    for (size_t x = 0; x < preview.width; ++x, rgb += 3)
      if ((rgb[0] & rgb[1] & rgb[2]) != 255)
        strip[y * rowBytes + x / 8] |= static_cast<uint8_t>(0x80 >> x % 8);
  }
  return strip;
}

/* ---- The TIFF file ---- */

class TIFFWriter {
 public:
  TIFFWriter() {
    bytes = {'I', 'I', 42, 0};
    // The field after the signature is the first link. It stays zero until a directory is written.
    addLink();
  }

  void EPSWriteTIFFImage(const Preview& preview, const Bytes& strip, bool isMask) {
    EPSWriteIFD(preview, EPSWriteStrip(strip), strip.size(), isMask);
  }

  Bytes bytes;

 private:
  enum Tag {
    newSubfileType = 254,
    imageWidth = 256,
    imageLength = 257,
    bitsPerSample = 258,
    compression = 259,
    photometricInterpretation = 262,
    stripOffsets = 273,
    stripByteCounts = 279,
    colorMapTag = 320
  };
  enum Type { shortType = 3, longType = 4 };

  /* Appends at least one zero, up to the next multiple of `unit` bytes. Returns the new length. */
  size_t EPSPadTo(size_t unit) {
    // With a unit of 4, a length of 10 becomes 12, and 12 becomes 16.
    bytes.resize(bytes.size() + unit - bytes.size() % unit);
    return bytes.size();
  }

  void addLink() {
    link_ = bytes.size();
    append(bytes, 4, 0);
  }

  size_t EPSWriteStrip(const Bytes& strip) {
    const size_t offset = EPSPadTo(4);
    bytes.insert(bytes.end(), strip.begin(), strip.end());
    return offset;
  }

  void EPSWriteIFD(const Preview& preview, size_t stripOffset, size_t stripLength, bool isMask) {
    constexpr size_t maskSubfile = 4, uncompressed = 1, paletteColor = 3, transparencyMask = 4;
    // The color map has to be complete before the directory starts, because the directory's
    // entries must follow each other without a gap.
    const size_t colorMap = isMask ? 0 : EPSWriteColorMap();

    const size_t directory = EPSPadTo(4);
    // Fills in the link left open by the signature or the previous directory. The last link
    // remains zero, which ends the chain.
    for (size_t i = 0; i < 4; ++i) bytes[link_ + i] = static_cast<uint8_t>(directory >> 8 * i);
    // The number of entries must match the calls below, and TIFF wants the entries in ascending
    // order of tag.
    append(bytes, 2, isMask ? 8 : 9);
    EPSWriteIFDEntry(newSubfileType, shortType, isMask ? maskSubfile : 0);
    EPSWriteIFDEntry(imageWidth, shortType, preview.width);
    EPSWriteIFDEntry(imageLength, shortType, preview.height);
    EPSWriteIFDEntry(bitsPerSample, shortType, isMask ? 1 : 8);
    EPSWriteIFDEntry(compression, shortType, uncompressed);
    EPSWriteIFDEntry(photometricInterpretation, shortType, isMask ? transparencyMask : paletteColor);
    EPSWriteIFDEntry(stripOffsets, longType, stripOffset);
    EPSWriteIFDEntry(stripByteCounts, longType, stripLength);
    // The 768 values do not fit into the entry, so it holds their offset instead.
    if (!isMask) EPSWriteIFDEntry(colorMapTag, shortType, colorMap, 3 * 256);
    addLink();
  }

  size_t EPSWriteColorMap() {
    const size_t offset = EPSPadTo(4);
    for (int component = 0; component < 3; ++component)
      for (int index = 0; index < 256; ++index)
        append(bytes, 2, static_cast<size_t>(paletteComponent(index, component)) * 257);
    return offset;
  }

  void EPSWriteIFDEntry(Tag tag, Type type, size_t value, size_t count = 1) {
    append(bytes, 2, tag);
    append(bytes, 2, type);
    append(bytes, 4, count);
    // Low bytes come first, so a short value sits at the start of the four-byte field, as TIFF
    // requires.
    append(bytes, 4, value);
  }

  size_t link_ = 0; /* index in `bytes` of the field for the next TIFF directory's offset */
};

Bytes EPSWriteTIFF(const Preview& preview) {
  TIFFWriter writer;
  writer.EPSWriteTIFFImage(preview, indexedStrip(preview), false);
  writer.EPSWriteTIFFImage(preview, maskStrip(preview), true);
  return std::move(writer.bytes);
}

}  // namespace

void EPSPreviewWrite(BXStmRec& target, BXStmRec& postScript, PDPage page, PrintClientRec& client) {
  constexpr size_t headerSize = 32, magic = 0xC6D3D0C5, noChecksum = 0xFFFF;
  Bytes tiff;
  // `tiff` is assigned only once the preview is complete, so a damaged page leaves it empty and
  // the header's preview fields zero.
  unlessDamaged([&] { tiff = EPSWriteTIFF(drawPreview(page, client)); });
  const size_t length = postScript.Length();
  // Puts the TIFF on a multiple of 4: after 10 bytes of PostScript come 2 of padding, and the
  // preview starts at 32 + 10 + 2 = 44.
  const size_t padding = tiff.empty() ? 0 : (4 - length % 4) % 4;
  // The header's offsets and lengths have 32 bits, so the size is checked before the first byte is
  // written.
  require(headerSize + length + padding + tiff.size() <= UINT32_MAX, err::fileTooBig);

  Bytes header;
  append(header, 4, magic);
  append(header, 4, length ? headerSize : 0);
  append(header, 4, length);
  append(header, 8, 0); /* offset and length of the metafile preview: there is none */
  append(header, 4, tiff.empty() ? 0 : headerSize + length + padding);
  append(header, 4, tiff.size());
  // Written as four bytes: the two of the checksum field and two zeros that fill the header up to
  // `headerSize`.
  append(header, 4, noChecksum);
  target.Write(header.data(), header.size());
  require(IOStmCopyBytes(length, postScript, &target) == length, err::writeError);
  // Offsets inside the TIFF count from its own start, so padding in front does not disturb them.
  tiff.insert(tiff.begin(), padding, 0);
  if (!tiff.empty()) target.Write(tiff.data(), tiff.size());
}

}  // namespace tovk
