/* The samples of an image, a row at a time: as they are stored, or as a byte for each component of a space
 * that the printer can take. */
#pragma once

#include "platform/graphics/convert.h"
#include "platform/graphics/image_rows.h"
#include "printing/port/print_port.h"

namespace tovk {

/* Where the samples of an image lie on the page. */
struct SampleGrid {
  int width = 0, height = 0;
  graphics::Matrix toUser; /* the first sample begins at (0, 0) */
  bool interpolated = false;
};

SampleGrid gridOf(const PlacedImage& placed);
/* What the lowest and the highest sample of each component mean. */
std::vector<graphics::Interval> decodeOf(const graphics::Image& image);

/* An image whose data end early ends there, as it does when it is drawn. */
class SampleRows {
 public:
  /* JPEG 2000 data are read at the lowest resolution that still has twice the printer's. */
  SampleRows(PDPSPrintPortImpl& port, const PlacedImage& placed);

  const graphics::Image& image() const { return *placed_.image; }
  int width() const { return grid_.width; }
  size_t rowBytes() const { return (static_cast<size_t>(width()) * image().parts.bitsPerPixel + 7) / 8; }
  /* Null at the end. Raises err::userCanceled. */
  const uint8_t* next();
  /* The same with a byte for each sample, of its value. */
  const uint8_t* nextUnpacked();
  /* Of the rows that were read. */
  const SampleGrid& grid() const { return grid_; }

 private:
  PDPSPrintPortImpl& port_;
  const PlacedImage placed_;
  graphics::ImageRows rows_;
  SampleGrid grid_;
  Vector<uint8_t> unpacked_;
};

/* Each byte spans the range of its component. */
class PixelRows {
 public:
  /* `to` is a process space, or the image's own space or its base. It is never Indexed. */
  PixelRows(PDPSPrintPortImpl& port, const PlacedImage& placed, graphics::ColorSpaceRef to);

  int width() const { return samples_.width(); }
  const SampleGrid& grid() const { return samples_.grid(); }
  /* Empty at the end. */
  std::span<const uint8_t> next();

 private:
  using ByteTable = std::array<uint8_t, 256>;

  const uint8_t* decode(const uint8_t* samples);
  void expandIndexes(const uint8_t* indexes);

  SampleRows samples_;
  const graphics::ColorSpaceRef from_, to_;
  Vector<ByteTable> tables_; /* for each color component; none when samples are their own bytes */
  std::optional<graphics::Converter> converter_;
  Vector<uint8_t> decoded_, pixels_;
};

/* A stencil of the pixels that the image's color key leaves. Empty when it has no rows. */
std::optional<PlacedImage> stencilOfColorKey(PDPSPrintPortImpl& port, const PlacedImage& placed);

/* Whether a sample of a mask paints, by its value. */
std::array<bool, 256> paintingSamples(const graphics::Image& mask);

}  // namespace tovk
