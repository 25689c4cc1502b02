/* The JPXDecode filter, for callers that need more of a JPEG 2000 image than its rows. */
#pragma once

#include "filters/filter_stream.h"
#include "platform/jpx/decoder.h"

namespace tovk {

/* Delivers interleaved samples row by row, those of 16 bits with the high byte first. */
class JPXDecodeStream final : public DecodeFilter {
 public:
  /* A tile with more than `mostSamples` at the current level is refused. */
  JPXDecodeStream(IOStm encoded, uint64_t length, uint64_t mostSamples)
      : DecodeFilter(std::move(encoded)), length_(length), mostSamples_(mostSamples) {}

  /* Reads the header at the first call, and raises when it cannot be read. */
  jpx::Decoder& decoder();
  /* The format delivered: by default the color components, at the depth of the deepest one. It may be
   * changed until the first byte is read. */
  jpx::SampleFormat& format();

  /* Selects the resolution level, from 1 (the smallest) to decoder().GetMaxRes() (the full size); other
   * values are clamped. The level may be changed until the first byte is read; DecodeTile reads none. */
  void JP2KImageDataSetResolutionLevel(int level);
  int level();

  /* Returns one tile at the current level, in rows of whole bytes. Reading the stream is not affected. */
  std::vector<uint8_t> DecodeTile(int column, int row);

 private:
  size_t Decode(uint8_t* data, size_t room) override;
  void JP2KFilterInitDecoder();
  void JP2KFilterDecodeNext();

  uint64_t length_;
  const uint64_t mostSamples_;
  std::unique_ptr<jpx::Decoder> decoder_;
  jpx::SampleFormat format_;
  int level_ = 0;
  int tileRow_ = 0;
  std::vector<uint8_t> band_;
  size_t delivered_ = 0;
};

}  // namespace tovk
