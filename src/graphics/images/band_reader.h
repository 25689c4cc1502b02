/* Reads the samples of an image stream from the top down, a band of rows at a time. */
#pragma once

#include "graphics/images/jpx_image.h"
#include "objects/images/geometry.h"

namespace tovk {

/* All that is needed to get at the samples of an image XObject. */
struct ImageSourceLayout {
  KelObj object = {};
  ImageGeometry geometry; /* describes the delivered samples, which have at most 8 bits each */
  /* Converts the stream's samples to the format in `geometry`; may be null. */
  ImageDataConverterRef converter;
  std::optional<jpx::SampleFormat> jpx; /* set only for JPEG 2000 data */
  bool opacityOnly = false;             /* read the JPEG 2000 opacity channel instead of the colors */

  /* Opens the decoded data, before the converter. Raises imageDataShort for JPEG 2000 data that cannot be
   * read. */
  IOStm OpenDataStream() const;
  /* As `OpenDataStream`, when `jpx` is set. */
  JPXStream openJPX() const;
};

/* Returns a buffer of zeros for `rows` rows from `firstRow` on. Raises when there is no memory. */
CQELVirtualImageTile newBand(const ImageGeometry& geometry, int firstRow, int rows);

class BandReader {
 public:
  explicit BandReader(const ImageSourceLayout& layout) : layout_(layout), stream_(layout.OpenDataStream()) {}

  int nextRow() const { return nextRow_; }
  /* Whether the data has ended, either after the last row or prematurely. */
  bool ended() const { return !stream_; }
  /* Whether the data ended before the last row. */
  bool isShort() const { return isShort_; }

  /* Returns the next rows, at most `rows` of them. A row that the data ends in is filled up with zeros. The
   * buffer is empty when there is no data left. */
  CQELVirtualImageTile read(int rows);
  /* The number of rows in a band small enough for the CPU cache. */
  int rowsPerBand() const;

 private:
  size_t readConverted(uint8_t* out, size_t bytes);

  const ImageSourceLayout layout_;
  IOStm stream_;
  int nextRow_ = 0;
  bool isShort_ = false;
  Vector<uint8_t> stored_; /* a band as the stream delivers it, before the converter */
};

}  // namespace tovk
