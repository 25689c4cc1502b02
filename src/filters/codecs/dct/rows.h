/* Rows of pixels from the components of a JPEG image: upsampling and the inverse color transform. */
#pragma once

#include "filters/codecs/dct/decoder.h"

namespace tovk {

class DCTRows {
 public:
  /* `given` applies when the file does not state its color transform. The header must have been read. */
  DCTRows(DCTDecoder& decoder, std::optional<DCTColor> given);

  /* Writes the next row, its components interleaved. False at the end; the decoder's `error` tells why. */
  bool DCTDecodeNextRow(uint8_t* row);

  /* The color transform to undo: the file's, else `given`, else YCbCr for three components. */
  static DCTColor colorOf(const DCTDecoder& decoder, std::optional<DCTColor> given);

 private:
  void DCTOutputRow(uint8_t* out);
  const uint8_t* upsample(size_t component, uint32_t y);
  void blendLines(const DCTComponent& component, size_t index, uint32_t y);

  DCTDecoder& decoder_;
  DCTColor color_;
  uint32_t row_ = 0;
  uint32_t unitRows_ = 0;   /* rows of MCUs decoded so far */
  Vector<int16_t> blended_; /* the result of blendLines, with two fractional bits */
  Vector<uint8_t> wide_[4]; /* each component's line at the image's full width */
};

}  // namespace tovk
