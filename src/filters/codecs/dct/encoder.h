/* Encodes pixels as JPEG images (ITU-T T.81). Sequential images are written row by row, unless their
 * Huffman tables are to be optimized; other images are buffered until finish(). */
#pragma once

#include <array>
#include <memory>

#include "filters/codecs/dct/file_options.h"
#include "filters/codecs/dct/frame.h"
#include "support/streams/stream.h"

namespace tovk {

struct DCTEncodeParams : DCTFileOptions {
  uint32_t width = 0, height = 0;
  uint32_t components = 0;
  float coarseness = 0.76f; /* QFactor: 1 gives tables of medium quality, less is finer */
  /* Sampling factors; h[0] == 0 means that all are 1. */
  std::array<uint8_t, 4> h = {1, 1, 1, 1}, v = {1, 1, 1, 1};
  DCTColor color = DCTColor::ycc; /* ycc means ycck for four components; ignored for fewer than three */
};

class DCTRowWriter;

class DCTEncoder {
 public:
  DCTEncoder(BXStmRec& target, const DCTEncodeParams& params);
  ~DCTEncoder();

  /* One row of pixels, components interleaved. Rows beyond the height are left out. */
  void writeRow(const uint8_t* row);
  /* Completes the file. Returns false when rows were missing; those are written as gray. */
  bool finish();

 private:
  void makeQuantizer(size_t number);
  void takePixels(const uint8_t* row, uint32_t y);
  void finishUnitRow();
  Vector<uint8_t>& downsample(size_t component, Vector<uint8_t>& samples);
  void padBlockEdges(const DCTComponent& component, Vector<uint8_t>& samples) const;

  BXStmRec& target_;
  DCTEncodeParams params_;
  DCTFrame frame_;
  /* AC coefficients below half their threshold become 0; the others are quantized by `divisors_`, which
   * may be finer. Index 0 is for luminance, index 1 for chrominance. */
  std::array<DCTQuantTable, 4> divisors_{}, thresholds_{};
  std::unique_ptr<DCTRowWriter> rowWriter_;
  std::array<Vector<uint8_t>, 4> pixels_; /* one row of MCUs for each component, before subsampling */
  uint32_t rows_ = 0;
};

}  // namespace tovk
