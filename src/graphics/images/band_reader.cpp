#include "graphics/images/band_reader.h"

#include "filters/image_filters.h"
#include "objects/streams/stream.h"
#include "support/limits.h"

namespace tovk {

JPXStream ImageSourceLayout::openJPX() const {
  const JPXStream stream = JP2KStreamOpenImage(object);
  require(static_cast<bool>(stream), err::imageDataShort);
  stream->format() = *jpx;
  return stream;
}

IOStm ImageSourceLayout::OpenDataStream() const {
  if (jpx) return IOStm(openJPX().get());
  IOStm data = KelStreamGetDataStm(object, KelStmModeDecoded);
  DCTDecodeFilterFillGaps(*data, static_cast<uint32_t>(geometry.height));
  return data;
}

CQELVirtualImageTile newBand(const ImageGeometry& geometry, int firstRow, int rows) {
  require(geometry.bytesPerRow * rows <= static_cast<size_t>(limits::bitmapBytes), err::badImage);
  CQELVirtualImageTile band{CTAVSharedBuff(checkedMul(geometry.bytesPerRow, static_cast<size_t>(rows))),
                            {0, firstRow, geometry.width, firstRow + rows},
                            static_cast<int64_t>(geometry.bytesPerRow)};
  require(static_cast<bool>(band.buffer), err::outOfMemory);
  return band;
}

int BandReader::rowsPerBand() const {
  constexpr size_t bandBytes = 96 << 10;
  return static_cast<int>(std::max<size_t>(1, bandBytes / layout_.geometry.bytesPerRow));
}

size_t BandReader::readConverted(uint8_t* out, size_t bytes) {
  ImageDataConverter& converter = *layout_.converter;
  stored_.resize(converter.InputSize(bytes));
  const size_t pixels = stream_->Read(stored_.data(), stored_.size()) / converter.inputPixelBytes;
  converter.Convert(stored_.data(), out, pixels);
  return pixels * converter.outputPixelBytes;
}

CQELVirtualImageTile BandReader::read(int rows) {
  if (ended()) return {};
  const ImageGeometry& geometry = layout_.geometry;
  CQELVirtualImageTile band = newBand(geometry, nextRow_, std::min(rows, geometry.height - nextRow_));
  const size_t wanted = band.buffer.size();
  const size_t got = layout_.converter ? readConverted(band.buffer.data(), wanted)
                                       : stream_->Read(band.buffer.data(), wanted);
  nextRow_ += static_cast<int>((got + geometry.bytesPerRow - 1) / geometry.bytesPerRow);
  band.bounds.y1 = nextRow_;
  isShort_ = got < wanted;
  if (isShort_ || nextRow_ == geometry.height) {
    stream_ = nullptr;
    stored_ = Vector<uint8_t>();
  }
  return got > 0 ? band : CQELVirtualImageTile{};
}

}  // namespace tovk
