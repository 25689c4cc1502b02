/* Row readers for images: ImageSource returns the raw samples. ColorTransformReader returns 8-bit
 * components in a color space that the printer supports. */
#pragma once

#include "platform/graphics/convert.h"
#include "platform/graphics/image_rows.h"
#include "printing/port/print_port.h"

namespace tovk {

/* Where the samples of an image lie on the page. */
struct SampleGrid {
  int width = 0, height = 0;
  /* Maps sample coordinates, in which the first sample begins at (0, 0), to user space. */
  graphics::Matrix toUser;
  bool interpolated = false;
};

SampleGrid gridOf(const PlacedImage& placed);
/* Returns the range of each color component of `space`, which must not be Indexed. */
std::vector<graphics::Interval> DefaultDecodeRanges(const graphics::ColorSpace& space);
/* Returns the image's Decode ranges, one per component, or the defaults if it has none. */
std::vector<graphics::Interval> decodeOf(const graphics::Image& image);

/* Reads raw sample rows. If the data is truncated the image ends there, as it does in rendering. It also ends
 * where it is too large to decode, and then the page counts as printed in part. */
class ImageSource {
 public:
  /* JPEG 2000 data are read at the lowest resolution that is still twice the printer's resolution. */
  ImageSource(PDPSPrintPortImpl& port, const PlacedImage& placed);

  const graphics::Image& image() const { return *placed_.image; }
  int width() const { return grid_.width; }
  size_t rowBytes() const { return (static_cast<size_t>(width()) * image().parts.bitsPerPixel + 7) / 8; }
  /* Returns the next packed row, or null at the end. Raises err::userCanceled. */
  const uint8_t* next();
  /* Like `next`, with each sample unpacked to one byte, unscaled. */
  const uint8_t* nextUnpacked();
  /* The geometry of the rows read so far. */
  const SampleGrid& grid() const { return grid_; }

 private:
  PDPSPrintPortImpl& port_;
  const PlacedImage placed_;
  graphics::ImageRows rows_;
  SampleGrid grid_;
  Vector<uint8_t> unpacked_;
};

/* Reads rows converted to 8 bits per component; 0 to 255 spans the component's range. */
class ColorTransformReader {
 public:
  /* `to` is the space to convert to: a gray, RGB, CMYK or Lab space, the image's own space, or the base of
   * the image's Indexed space. `to` must not be Indexed. */
  ColorTransformReader(PDPSPrintPortImpl& port, const PlacedImage& placed, graphics::ColorSpaceRef to);

  int width() const { return samples_.width(); }
  const SampleGrid& grid() const { return samples_.grid(); }
  /* Returns the next row, or an empty span at the end. */
  std::span<const uint8_t> next();

 private:
  using ByteTable = std::array<uint8_t, 256>;

  const uint8_t* DecodeRow(const uint8_t* samples);
  void expandIndexes(const uint8_t* indexes);

  ImageSource samples_;
  const graphics::ColorSpaceRef from_, to_;
  Vector<ByteTable> tables_; /* one per color component; empty if decoding changes nothing */
  std::optional<graphics::Converter> converter_;
  Vector<uint8_t> decoded_, pixels_;
};

/* Returns a stencil mask of the pixels that the image's color key does not mask out. Empty if no rows can
 * be read. */
std::optional<PlacedImage> ColorTransGenMaskReader(PDPSPrintPortImpl& port, const PlacedImage& placed);

/* Returns a table, indexed by sample value, of whether the mask is at least half opaque there. */
std::array<bool, 256> paintingSamples(const graphics::Image& mask);

}  // namespace tovk
