/* Writes JPEG images (ITU-T T.81) with one scan of Huffman codes. */
#pragma once

#include <array>
#include <memory>
#include <optional>

#include "filters/codecs/dct/entropy.h"
#include "filters/codecs/dct/frame.h"

namespace tovk {

struct DCTEncodeParams {
  uint32_t width = 0, height = 0;
  uint32_t components = 0;
  float coarseness = 0.76f; /* QFactor: 1 gives tables of medium quality, less is finer */
  std::array<uint8_t, 4> h = {1, 1, 1, 1}, v = {1, 1, 1, 1};
  DCTColour colour = DCTColour::ycc; /* for four components the same as ycck; for fewer than three plain */
  bool optimize = false; /* the best codes for this image, which is kept in memory until its end */
};

/* A whole image from its coefficients, in codes made for it. The tables stand in natural order. */
void DCTWriteImage(BXStmRec& target, DCTFrame& frame, const std::array<DCTQuantTable, 4>& tables,
                   std::optional<DCTColour> colour);

class DCTEncoder {
 public:
  DCTEncoder(BXStmRec& target, const DCTEncodeParams& params);
  ~DCTEncoder();

  /* One row of pixels, components interleaved. Rows beyond the height are left out. */
  void writeRow(const uint8_t* row);
  /* False when rows were missing; they are grey. */
  bool finish();

 private:
  /* Coefficients below half a threshold become 0; the others are divided more finely. */
  struct Quantizer {
    DCTQuantTable divisors, thresholds;
  };
  Quantizer makeQuantizer(bool brightness) const;
  void takePixels(const uint8_t* row, uint32_t y);
  void finishUnitRow();
  const Vector<uint8_t>& downsample(size_t component, Vector<uint8_t>& samples) const;

  BXStmRec& target_;
  DCTEncodeParams params_;
  DCTFrame frame_;
  Quantizer quantizers_[2]{};
  DCTBitWriter bits_;
  struct Coder;
  std::unique_ptr<Coder> coder_;
  std::array<int32_t, 4> before_{};
  std::array<Vector<uint8_t>, 4> pixels_; /* of one unit row, each component at the full size */
  uint32_t rows_ = 0;
};

}  // namespace tovk
