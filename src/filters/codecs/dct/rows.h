/* Rows of pixels from the components of a JPEG image: upsampling and the inverse color transform. */
#pragma once

#include "filters/codecs/dct/decoder.h"

namespace tovk {

class DCTRows {
 public:
  /* `given` applies when the file does not state its color transform. The header must have been read. */
  DCTRows(DCTDecoder& decoder, std::optional<DCTColor> given);

  /* Writes the next row, its components interleaved. False at the end; the decoder's `error` tells why. */
  bool next(uint8_t* row);

  static DCTColor colorOf(const DCTDecoder& decoder, std::optional<DCTColor> given);

 private:
  const uint8_t* widen(size_t component, uint32_t y);
  void blendLines(const DCTComponent& component, size_t index, uint32_t y);

  DCTDecoder& decoder_;
  DCTColor color_;
  uint32_t row_ = 0;
  uint32_t unitRows_ = 0; /* rows of MCUs decoded so far */
  Vector<int16_t> blended_;
  Vector<uint8_t> wide_[4];
};

}  // namespace tovk
