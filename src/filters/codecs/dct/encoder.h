/* Encodes pixels as JPEG images (ITU-T T.81). Sequential images are written row by row, unless their
 * Huffman tables are to be optimized; other images are buffered until DCTEncodeFinish(). */
#pragma once

#include <array>
#include <memory>

#include "filters/codecs/dct/file_options.h"
#include "filters/codecs/dct/frame.h"
#include "support/streams/stream.h"

namespace tovk {

struct DCTParams : DCTFileOptions {
  uint32_t width = 0, height = 0;
  uint32_t components = 0;
  float qFactor = 0.76f; /* 1 gives tables of medium quality, less is finer */
  /* Sampling factors; h[0] == 0 means that all are 1. */
  std::array<uint8_t, 4> h = {1, 1, 1, 1}, v = {1, 1, 1, 1};
  /* `ycc` means YCCK for four components, and no transform for fewer than three. `ycck` needs four
   * components, and picks pixels for subsampled components instead of averaging. */
  DCTColor color = DCTColor::ycc;
};

class DCTRowWriter;

class DCTEncoder {
 public:
  DCTEncoder(BXStmRec& target, const DCTParams& params);
  ~DCTEncoder();

  /* Takes one row of pixels, components interleaved. Rows beyond the height are left out. */
  void DCTEncodeStep(const uint8_t* row);
  /* Completes the file. Returns false when rows were missing; those are written as gray. */
  bool DCTEncodeFinish();

 private:
  void DCTEncodeSetup();
  void DCTSetOptimizeMode();
  void DCTScaleEncodeTables(size_t number);
  void DCTFinishMcuRow(const uint8_t* lastRow);
  void quantizeBlock(const uint8_t* samples, size_t stride, size_t table, int16_t* block) const;
  void DCTConvertInputRow(const uint8_t* row, uint32_t y);
  void DCTEncodeMcuRow();
  Vector<uint8_t>& downsample(size_t component, Vector<uint8_t>& samples);
  void DCTPadBlockEdges(const DCTComponent& component, Vector<uint8_t>& samples) const;

  BXStmRec& target_;
  DCTParams params_;
  DCTFrame frame_;
  /* AC coefficients below half their threshold become 0; the others are quantized by `divisors_`, which
   * may be finer. Index 0 is for luminance, index 1 for chrominance. */
  std::array<DCTQuantTable, 4> divisors_{}, thresholds_{};
  std::unique_ptr<DCTRowWriter> rowWriter_; /* null when the image is buffered */
  int largestAC_ = INT16_MAX;               /* the largest magnitude that the Huffman tables can code */
  std::array<Vector<uint8_t>, 4> pixels_;   /* one row of MCUs for each component, before subsampling */
  uint32_t rows_ = 0;
};

}  // namespace tovk
