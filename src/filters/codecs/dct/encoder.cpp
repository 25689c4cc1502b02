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

}  // namespace

DCTEncoder::DCTEncoder(BXStmRec& target, const DCTEncodeParams& params) : target_(target), params_(params) {
  require(params.components >= 1 && params.components <= 4, DCTError::badSegment);
  require(params.width <= 0xFFFF && params.height <= 0xFFFF, DCTError::tooBig);
  require(params.coarseness >= 0, DCTError::badSegment);
  require(params.progression >= 0 && params.progression <= 4, DCTError::badSegment);
  frame_.width = params.width;
  frame_.height = params.height;
  frame_.components.resize(params.components);
  params_.averages = params.color != DCTColor::ycck;
  if (params.components < 3) params_.color = DCTColor::plain;
  if (params.components == 4 && params.color != DCTColor::plain) params_.color = DCTColor::ycck;
  const bool allAlike = params.h[0] == 0;
  for (size_t i = 0; i < frame_.components.size(); ++i) {
    frame_.components[i].id = static_cast<uint8_t>(i + 1);
    frame_.components[i].h = allAlike ? 1 : params.h[i];
    frame_.components[i].v = allAlike ? 1 : params.v[i];
  }
  frame_.layOut();
  DCTAssignTables(frame_, params_.color, 0);
  for (size_t i = 0; i < frame_.components.size(); ++i) {
    frame_.components[i].quantTable = frame_.components[i].codeTable;
    pixels_[i].resize(size_t{frame_.unitsWide} * frame_.hMost * 8 * frame_.vMost * 8);
  }
  makeQuantizer(0);
  makeQuantizer(1);
  params_.notes.scanEnds.clear();
  if (params_.optimize == 0 && params_.progression == 0 && DCTScansOf(frame_, 0).size() == 1)
    rowWriter_ = std::make_unique<DCTRowWriter>(target_, frame_, divisors_, params_.color, params_,
                                                params_.coarseness);
  else
    DCTAssignTables(frame_, params_.color, params_.optimize);
}

DCTEncoder::~DCTEncoder() = default;

void DCTEncoder::makeQuantizer(size_t number) {
  const bool brightness = number == 0;
  const uint32_t longest = std::max(params_.width, params_.height);
  const float coarseness = params_.coarseness;
  const int more = coarseness > 1.31f;
  const int brightnessSize = std::min((longest >= 950) + (longest >= 1400) + (longest >= 2000) + more, 3);
  const int differencesSize = std::min(2 + (longest >= 600) + (longest >= 1200) + more, 4);
  /* Subsampled chrominance gets a finer quantization table. The tables are listed from fine to coarse, so
   * this number is subtracted from the table's index. */
  const int coarser = frame_.hMost + frame_.vMost > 2 ? 2 : 0;
  const dct::Table& base =
      brightness ? dct::brightness[brightnessSize] : dct::differences[std::max(differencesSize - coarser, 0)];
  const dct::Table& floor = brightness ? dct::luminanceFloor : dct::differencesFloor;
  const float most = coarseness <= 1.01f ? 85 : std::min(std::floor((coarseness - 1) * 18 + 85), 255.0f);

  for (size_t i = 0; i < 64; ++i) {
    float value = std::floor(base[i] * coarseness + 0.5f);
    if (i == 0 && coarseness > 1) value = base[i] + std::floor((coarseness - 1) * base[i] * 0.5f + 0.5f);
    const int threshold = static_cast<int>(std::clamp(value, 1.0f, most));
    const int finer = std::max(static_cast<int>(static_cast<float>(threshold) * 0.75f + 0.5f), int{floor[i]});
    thresholds_[number][DCTNaturalOrder[i]] = static_cast<uint16_t>(threshold);
    divisors_[number][DCTNaturalOrder[i]] = static_cast<uint16_t>(threshold > floor[i] ? finer : threshold);
  }
}

void DCTEncoder::writeRow(const uint8_t* row) {
  if (rows_ >= frame_.height) return;
  const uint32_t unitHeight = 8u * frame_.vMost, y = rows_ % unitHeight;
  takePixels(row, y);
  if (++rows_ == frame_.height) /* pad the last row of MCUs by repeating the last image row */
    for (uint32_t below = y + 1; below < unitHeight; ++below) takePixels(row, below);
  if (rows_ % unitHeight == 0 || rows_ == frame_.height) finishUnitRow();
}

void DCTEncoder::takePixels(const uint8_t* row, uint32_t y) {
  const size_t count = frame_.components.size(), stride = size_t{frame_.unitsWide} * frame_.hMost * 8;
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
  if (component.h == frame_.hMost && component.v == frame_.vMost) return pixels_[index];
  const uint32_t wide = component.blocksWide * 8, high = component.v * 8u;
  const size_t stride = size_t{frame_.unitsWide} * frame_.hMost * 8;
  Vector<uint8_t> narrowed(size_t{wide} * frame_.vMost * 8);
  for (uint32_t x = 0; x < wide; ++x) {
    const Weights weights =
        weightsOf(frame_.hMost, component.h, x % component.h, params_.averages && frame_.hMost == 2);
    const uint8_t* group = pixels_[index].data() + x / component.h * frame_.hMost;
    for (size_t y = 0; y < frame_.vMost * 8u; ++y)
      narrowed[y * wide + x] = weighted(group + y * stride, 1, weights);
  }
  samples.resize(size_t{wide} * high);
  for (uint32_t y = 0; y < high; ++y) {
    const Weights weights = weightsOf(frame_.vMost, component.v, y % component.v, params_.averages);
    const uint8_t* group = narrowed.data() + size_t{y} / component.v * frame_.vMost * wide;
    for (uint32_t x = 0; x < wide; ++x) samples[size_t{y} * wide + x] = weighted(group + x, wide, weights);
  }
  return samples;
}

void DCTEncoder::padBlockEdges(const DCTComponent& component, Vector<uint8_t>& samples) const {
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

void DCTEncoder::finishUnitRow() {
  const uint32_t unitRow = (rows_ - 1) / (8u * frame_.vMost), kept = rowWriter_ ? 0 : unitRow;
  const long largestAC = rowWriter_ ? DCTLargestBuiltInAC(params_.coarseness) : INT16_MAX;
  Vector<uint8_t> space;
  for (size_t i = 0; i < frame_.components.size(); ++i) {
    DCTComponent& component = frame_.components[i];
    const DCTQuantTable &divisors = divisors_[component.quantTable],
                        &thresholds = thresholds_[component.quantTable];
    const size_t stride = size_t{component.blocksWide} * 8;
    Vector<uint8_t>& samples = downsample(i, space);
    padBlockEdges(component, samples);
    for (uint32_t y = 0; y < component.v; ++y) {
      int16_t* block = component.writeRow(kept * component.v + y);
      for (uint32_t x = 0; x < component.blocksWide; ++x, block += 64) {
        float coefficients[64];
        DCTForwardTransform(samples.data() + y * 8 * stride + x * 8, stride, coefficients);
        for (size_t at = 0; at < 64; ++at) {
          const float value = coefficients[at] / 8;
          const bool zero = at > 0 && std::abs(value) * 2 < thresholds[at];
          const long quantized = zero ? 0 : std::lround(value / divisors[at]);
          block[at] =
              static_cast<int16_t>(at == 0 ? quantized : std::clamp(quantized, -largestAC, largestAC));
        }
      }
    }
  }
  if (rowWriter_) rowWriter_->write();
}

bool DCTEncoder::finish() {
  const bool complete = rows_ == frame_.height;
  const Vector<uint8_t> gray(frame_.rowBytes(), 128);
  while (rows_ < frame_.height) writeRow(gray.data());
  if (rowWriter_)
    rowWriter_->finish();
  else
    DCTWriteFile(target_, frame_, divisors_, params_.color, params_);
  return complete;
}

}  // namespace tovk
