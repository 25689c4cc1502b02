#include "filters/codecs/dct/encoder.h"

#include <algorithm>
#include <cmath>

#include "filters/codecs/dct/file_writer.h"
#include "filters/codecs/dct/quantizers.h"
#include "filters/codecs/dct/transform.h"

namespace tovk {
namespace {

/* The weights with which a group of up to four pixels goes into one subsampled value. */
using Weights = std::array<uint8_t, 4>;

/* The weights for sample `index` of `samples` in a group of `pixels`. */
Weights weightsOf(uint32_t pixels, uint32_t samples, uint32_t index, bool averages) {
  struct Reduction {
    uint8_t pixels, samples;
    uint8_t picked[3];
    Weights averaged[3];
  };
  constexpr Reduction reductions[] = {{2, 1, {0}, {{1, 1}}},
                                      {3, 1, {1}, {{1, 2, 1}}},
                                      {3, 2, {0, 2}, {{3, 1, 0}, {0, 1, 3}}},
                                      {4, 1, {1}, {{1, 1, 1, 1}}},
                                      {4, 2, {0, 2}, {{1, 1, 0, 0}, {0, 0, 1, 1}}},
                                      {4, 3, {0, 1, 3}, {{1, 0, 0, 0}, {0, 1, 1, 0}, {0, 0, 0, 1}}}};
  for (const Reduction& reduction : reductions) {
    if (reduction.pixels != pixels || reduction.samples != samples) continue;
    if (averages) return reduction.averaged[index];
    index = reduction.picked[index];
  }
  Weights one{};
  one[index] = 1;
  return one;
}

uint8_t weighted(const uint8_t* pixels, size_t step, const Weights& weights) {
  uint32_t sum = 0, total = 0;
  for (size_t i = 0; i < weights.size(); ++i) {
    if (weights[i] == 0) continue;
    sum += weights[i] * pixels[i * step];
    total += weights[i];
  }
  return static_cast<uint8_t>((sum + total / 2) / total);
}

/* Pads a row or column of a block, of which only `real` samples lie in the image, by mirroring: that
 * leaves fewer nonzero coefficients than repeating the last sample. */
void mirrorEdge(uint8_t* line, size_t step, uint32_t real) {
  for (uint32_t i = real; i < 8; ++i) line[i * step] = line[(i >= 4 ? 7 - i : real == 1 ? 0 : 3 - i) * step];
}

/* Multiplies a quantizer by the QFactor. Above a QFactor of 1, the DC quantizer grows half as fast. */
uint16_t DCTScaleQuantizer(uint8_t base, float qFactor, bool isDC) {
  const float ceiling = qFactor <= 1.01f ? 85 : std::min(std::floor((qFactor - 1) * 18 + 85), 255.0f);
  const float value = isDC && qFactor > 1 ? base + std::floor((qFactor - 1) * base * 0.5f + 0.5f)
                                          : std::floor(base * qFactor + 0.5f);
  return static_cast<uint16_t>(std::clamp(value, 1.0f, ceiling));
}

/* Reduces a quantizer to 3/4 of its value, but not below `floor`. */
uint16_t DCTReduceQuantizer(uint16_t quantizer, uint16_t floor) {
  if (quantizer <= floor) return quantizer;
  return std::max(static_cast<uint16_t>(quantizer * 0.75f + 0.5f), floor);
}

/* Fills a block that lies outside the image so that it is cheapest to code: with the DC value of the block
 * that is coded before it, and no AC coefficients. */
void fillPaddingBlock(int16_t* block, const int16_t* previous) {
  std::fill_n(block, 64, int16_t{0});
  block[0] = previous[0];
}

}  // namespace

DCTEncoder::DCTEncoder(BXStmRec& target, const DCTParams& params) : target_(target), params_(params) {
  require(params.components >= 1 && params.components <= 4, DCTError::badSegment);
  require(params.width <= 0xFFFF && params.height <= 0xFFFF, DCTError::tooBig);
  require(params.qFactor >= 0, DCTError::badSegment);
  require(params.progression >= 0 && params.progression <= 4, DCTError::badSegment);
  require(params.color != DCTColor::ycck || params.components == 4, DCTError::badSegment);
  params_.averages = params.color != DCTColor::ycck;
  if (params.components < 3) params_.color = DCTColor::plain;
  if (params.components == 4 && params.color != DCTColor::plain) params_.color = DCTColor::ycck;
  params_.notes.scanEnds.clear();
  DCTEncodeSetup();
}

/* Builds the frame and its tables. Writes the header too, unless the image must be buffered. */
void DCTEncoder::DCTEncodeSetup() {
  frame_.width = params_.width;
  frame_.height = params_.height;
  frame_.components.resize(params_.components);
  const bool allAlike = params_.h[0] == 0;
  for (size_t i = 0; i < frame_.components.size(); ++i) {
    frame_.components[i].id = static_cast<uint8_t>(i + 1);
    frame_.components[i].h = allAlike ? 1 : params_.h[i];
    frame_.components[i].v = allAlike ? 1 : params_.v[i];
  }
  DCTSetupFrameGeometry(frame_);
  DCTAssignTables(frame_, params_.color, 0);
  for (size_t i = 0; i < frame_.components.size(); ++i) {
    frame_.components[i].quantTable = frame_.components[i].codeTable;
    pixels_[i].resize(size_t{frame_.unitsWide} * frame_.hMax * 8 * frame_.vMax * 8);
  }
  DCTScaleEncodeTables(0);
  DCTScaleEncodeTables(1);
  DCTSetOptimizeMode();
}

/* An image of one sequential scan with built-in Huffman tables is written as its rows arrive. Any other
 * image is buffered, and written at the end. */
void DCTEncoder::DCTSetOptimizeMode() {
  if (params_.optimize == 0 && params_.progression == 0 && DCTScansOf(frame_, 0).size() == 1) {
    rowWriter_ =
        std::make_unique<DCTRowWriter>(target_, frame_, divisors_, params_.color, params_, params_.qFactor);
    largestAC_ = DCTLargestBuiltInAC(params_.qFactor);
  } else {
    DCTAssignTables(frame_, params_.color, params_.optimize);
  }
}

DCTEncoder::~DCTEncoder() = default;

/* Fills the thresholds and divisors of table `number`, from the QFactor and the size of the image. */
void DCTEncoder::DCTScaleEncodeTables(size_t number) {
  const uint32_t longest = std::max(params_.width, params_.height);
  const int coarser = params_.qFactor > 1.31f;
  const int luminanceIndex = std::min((longest >= 950) + (longest >= 1400) + (longest >= 2000) + coarser, 3);
  int chrominanceIndex = std::min(2 + (longest >= 600) + (longest >= 1200) + coarser, 4);
  if (frame_.hMax + frame_.vMax > 2) chrominanceIndex -= 2; /* subsampled chrominance gets a finer table */
  const dct::Table& base = number == 0 ? dct::luminance[luminanceIndex] : dct::chrominance[chrominanceIndex];
  const dct::Table& floor = number == 0 ? dct::luminanceFloor : dct::chrominanceFloor;
  for (size_t i = 0; i < 64; ++i) {
    const uint16_t threshold = DCTScaleQuantizer(base[i], params_.qFactor, i == 0);
    thresholds_[number][DCTNaturalOrder[i]] = threshold;
    divisors_[number][DCTNaturalOrder[i]] = DCTReduceQuantizer(threshold, floor[i]);
  }
}

void DCTEncoder::DCTEncodeStep(const uint8_t* row) {
  if (rows_ >= frame_.height) return;
  const uint32_t unitHeight = 8u * frame_.vMax;
  DCTConvertInputRow(row, rows_ % unitHeight);
  if (++rows_ == frame_.height) DCTFinishMcuRow(row);
  if (rows_ % unitHeight == 0 || rows_ == frame_.height) DCTEncodeMcuRow();
}

/* Completes the last row of MCUs by repeating the image's last row. */
void DCTEncoder::DCTFinishMcuRow(const uint8_t* lastRow) {
  const uint32_t unitHeight = 8u * frame_.vMax;
  for (uint32_t y = rows_; y % unitHeight != 0; ++y) DCTConvertInputRow(lastRow, y % unitHeight);
}

/* Converts the colors of a row, and stores each component as line `y` of its pixel buffer. The last pixel is
 * repeated to the end of the line. */
void DCTEncoder::DCTConvertInputRow(const uint8_t* row, uint32_t y) {
  const size_t count = frame_.components.size(), stride = size_t{frame_.unitsWide} * frame_.hMax * 8;
  uint8_t* out[4] = {};
  for (size_t i = 0; i < count; ++i) out[i] = pixels_[i].data() + y * stride;
  const uint8_t flip = params_.color == DCTColor::ycck ? 255 : 0;
  for (uint32_t x = 0; x < frame_.width; ++x, row += count) {
    size_t first = 0;
    if (params_.color != DCTColor::plain) {
      constexpr int32_t half = 1 << 15, middle = (128 << 16) + half - 1;
      const int32_t red = row[0] ^ flip, green = row[1] ^ flip, blue = row[2] ^ flip;
      out[0][x] = static_cast<uint8_t>((19595 * red + 38470 * green + 7471 * blue + half) >> 16);
      out[1][x] = static_cast<uint8_t>((-11059 * red - 21709 * green + 32768 * blue + middle) >> 16);
      out[2][x] = static_cast<uint8_t>((32768 * red - 27439 * green - 5329 * blue + middle) >> 16);
      first = 3;
    }
    for (size_t i = first; i < count; ++i) out[i][x] = row[i];
  }
  for (size_t i = 0; i < count; ++i)
    std::fill(out[i] + frame_.width, out[i] + stride, out[i][frame_.width - 1]);
}

/* Returns a component's samples for one row of MCUs: `samples`, filled with the subsampled values, or the
 * component's pixel buffer if it is not subsampled. Horizontally only a factor of 2 is averaged; other
 * factors pick pixels. */
Vector<uint8_t>& DCTEncoder::downsample(size_t index, Vector<uint8_t>& samples) {
  const DCTComponent& component = frame_.components[index];
  if (component.h == frame_.hMax && component.v == frame_.vMax) return pixels_[index];
  const uint32_t wide = component.blocksWide * 8, high = component.v * 8u;
  const size_t stride = size_t{frame_.unitsWide} * frame_.hMax * 8;
  Vector<uint8_t> narrowed(size_t{wide} * frame_.vMax * 8);
  for (uint32_t x = 0; x < wide; ++x) {
    const Weights weights =
        weightsOf(frame_.hMax, component.h, x % component.h, params_.averages && frame_.hMax == 2);
    const uint8_t* group = pixels_[index].data() + x / component.h * frame_.hMax;
    for (size_t y = 0; y < frame_.vMax * 8u; ++y)
      narrowed[y * wide + x] = weighted(group + y * stride, 1, weights);
  }
  samples.resize(size_t{wide} * high);
  for (uint32_t y = 0; y < high; ++y) {
    const Weights weights = weightsOf(frame_.vMax, component.v, y % component.v, params_.averages);
    const uint8_t* group = narrowed.data() + size_t{y} / component.v * frame_.vMax * wide;
    for (uint32_t x = 0; x < wide; ++x) samples[size_t{y} * wide + x] = weighted(group + x, wide, weights);
  }
  return samples;
}

/* Mirrors the samples into the blocks that the right or the bottom edge of the image cuts. */
void DCTEncoder::DCTPadBlockEdges(const DCTComponent& component, Vector<uint8_t>& samples) const {
  const size_t stride = size_t{component.blocksWide} * 8;
  const uint32_t high = component.v * 8u;
  if (const uint32_t real = component.width % 8) {
    for (size_t y = 0; y < high; ++y) mirrorEdge(&samples[y * stride + component.width - real], 1, real);
  }
  if (const uint32_t real = component.height % 8; real && rows_ == frame_.height) {
    const size_t top = (component.height - real) % high;
    for (size_t x = 0; x < stride; ++x) mirrorEdge(&samples[top * stride + x], stride, real);
  }
}

/* Transforms the 8 x 8 samples at `samples`, and quantizes them by table number `table` into `block`. */
void DCTEncoder::quantizeBlock(const uint8_t* samples, size_t stride, size_t table, int16_t* block) const {
  const DCTQuantTable &divisors = divisors_[table], &thresholds = thresholds_[table];
  const long largestAC = largestAC_;
  float coefficients[64];
  DCTForwardTransform(samples, stride, coefficients);
  for (size_t at = 0; at < 64; ++at) {
    const float value = coefficients[at] / 8;
    const bool zero = at > 0 && std::abs(value) * 2 < thresholds[at];
    const long quantized = zero ? 0 : std::lround(value / divisors[at]);
    block[at] = static_cast<int16_t>(at == 0 ? quantized : std::clamp(quantized, -largestAC, largestAC));
  }
}

/* Turns the pixel buffers into one row of MCUs, and writes that row unless the image is buffered. */
void DCTEncoder::DCTEncodeMcuRow() {
  const uint32_t unitRow = (rows_ - 1) / (8u * frame_.vMax), storedRow = rowWriter_ ? 0 : unitRow;
  Vector<uint8_t> space;
  for (size_t i = 0; i < frame_.components.size(); ++i) {
    DCTComponent& component = frame_.components[i];
    const size_t stride = size_t{component.blocksWide} * 8;
    Vector<uint8_t>& samples = downsample(i, space);
    DCTPadBlockEdges(component, samples);
    for (uint32_t y = 0; y < component.v; ++y) {
      int16_t* block = component.writableRow(storedRow * component.v + y);
      const bool belowImage = (unitRow * component.v + y) * 8 >= component.height;
      for (size_t x = 0; x < component.blocksWide; ++x, block += 64) {
        const size_t lastOfUnit = x - x % component.h + component.h - 1;
        if (belowImage)
          fillPaddingBlock(block, component.row(storedRow * component.v + y - 1) + lastOfUnit * 64);
        else if (x * 8 >= component.width)
          fillPaddingBlock(block, block - 64);
        else
          quantizeBlock(samples.data() + y * 8 * stride + x * 8, stride, component.quantTable, block);
      }
    }
  }
  if (rowWriter_) rowWriter_->write();
}

bool DCTEncoder::DCTEncodeFinish() {
  const bool complete = rows_ == frame_.height;
  const Vector<uint8_t> gray(frame_.rowBytes(), 128);
  while (rows_ < frame_.height) DCTEncodeStep(gray.data());
  if (rowWriter_)
    rowWriter_->finish();
  else
    DCTWriteFile(target_, frame_, divisors_, params_.color, params_);
  return complete;
}

}  // namespace tovk
