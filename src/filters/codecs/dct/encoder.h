/* Encodes pixels as JPEG images (ITU-T T.81). Sequential ones are written while the rows come, unless
 * their Huffman tables are to be optimized; others are kept until the end. */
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
  std::array<uint8_t, 4> h = {1, 1, 1, 1}, v = {1, 1, 1, 1}; /* all 1 when the first one is 0 */
  DCTColor color = DCTColor::ycc; /* for four components the same as ycck; for fewer than three plain */
};

class DCTRowWriter;

class DCTEncoder {
 public:
  DCTEncoder(BXStmRec& target, const DCTEncodeParams& params);
  ~DCTEncoder();

  /* One row of pixels, components interleaved. Rows beyond the height are left out. */
  void writeRow(const uint8_t* row);
  /* False when rows were missing; they are gray. */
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
  /* Coefficients below half a threshold become 0; the others are quantized by the finer divisors. The
   * first tables are for luminance, the second ones for chrominance. */
  std::array<DCTQuantTable, 4> divisors_{}, thresholds_{};
  std::unique_ptr<DCTRowWriter> rowWriter_;
  std::array<Vector<uint8_t>, 4> pixels_; /* of one unit row, each component at the full size */
  uint32_t rows_ = 0;
};

}  // namespace tovk
