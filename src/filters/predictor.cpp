/* Predictors. They work on whole rows of samples: each sample is stored as its difference from a
 * prediction made of its neighbors. PNG predictors put a byte with the filter type before each row. */
#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "filters/filter_stream.h"
#include "filters/filters.h"
#include "support/limits.h"

namespace tovk {
namespace {

struct RowShape {
  explicit RowShape(const PredictorParams& params)
      : colors(static_cast<size_t>(params.colors)),
        bits(params.bitsPerComponent),
        samples(colors * static_cast<size_t>(params.columns)),
        bytes((samples * static_cast<size_t>(bits) + 7) / 8),
        pixel((colors * static_cast<size_t>(bits) + 7) / 8) {}
  size_t colors;
  int bits;
  size_t samples;
  size_t bytes;
  size_t pixel; /* bytes per pixel: the distance to the left neighbor */
};

/* ---- TIFF: each sample minus the one of the same color before it ---- */

/* Replaces each sample of 1, 2 or 4 bits by step(index, sample). */
template <class Step>
void eachSmallSample(uint8_t* row, size_t bytes, const RowShape& shape, Step step) {
  size_t perByte = static_cast<size_t>(8 / shape.bits);
  size_t count = std::min(shape.samples, bytes * perByte);
  unsigned mask = (1u << shape.bits) - 1;
  for (size_t i = 0; i < count; ++i) {
    int shift = 8 - shape.bits * static_cast<int>(i % perByte + 1);
    uint8_t& byte = row[i / perByte];
    unsigned value = step(i, byte >> shift & mask) & mask;
    byte = static_cast<uint8_t>((byte & ~(mask << shift)) | value << shift);
  }
}

void decodeTiffRow(uint8_t* row, size_t bytes, const RowShape& shape, Vector<uint8_t>& before) {
  if (shape.bits == 8) {
    for (size_t i = shape.colors; i < bytes; ++i)
      row[i] = static_cast<uint8_t>(row[i] + row[i - shape.colors]);
  } else if (shape.bits == 16) {
    for (size_t i = 2 * shape.colors; i + 1 < bytes; i += 2) {
      const uint8_t* left = row + i - 2 * shape.colors;
      unsigned sum = (row[i] << 8 | row[i + 1]) + (left[0] << 8 | left[1]);
      row[i] = static_cast<uint8_t>(sum >> 8);
      row[i + 1] = static_cast<uint8_t>(sum);
    }
  } else {
    before.assign(shape.colors, 0);
    eachSmallSample(row, bytes, shape, [&](size_t i, unsigned value) {
      uint8_t& last = before[i % shape.colors];
      return last = static_cast<uint8_t>(last + value);
    });
  }
}

void encodeTiffRow(uint8_t* row, size_t bytes, const RowShape& shape, Vector<uint8_t>& before) {
  if (shape.bits == 8) {
    for (size_t i = bytes; i-- > shape.colors;) row[i] = static_cast<uint8_t>(row[i] - row[i - shape.colors]);
  } else if (shape.bits == 16) {
    for (size_t i = bytes / 2 * 2; i > 2 * shape.colors; i -= 2) {
      uint8_t* sample = row + i - 2;
      const uint8_t* left = sample - 2 * shape.colors;
      unsigned difference = (sample[0] << 8 | sample[1]) - (left[0] << 8 | left[1]);
      sample[0] = static_cast<uint8_t>(difference >> 8);
      sample[1] = static_cast<uint8_t>(difference);
    }
  } else {
    before.assign(shape.colors, 0);
    eachSmallSample(row, bytes, shape, [&](size_t i, unsigned value) {
      return value - std::exchange(before[i % shape.colors], static_cast<uint8_t>(value));
    });
  }
}

/* ---- PNG ---- */

enum PngRule { none, sub, up, average, paeth };

uint8_t paethOf(int left, int above, int corner) {
  int toLeft = std::abs(above - corner), toAbove = std::abs(left - corner),
      toCorner = std::abs(left + above - 2 * corner);
  /* Picks `corner` if toCorner < toAbove, else `above`. Uses a bit mask, since on photographs a branch
   * would be unpredictable. */
  const int other = above ^ ((above ^ corner) & -(toCorner < toAbove));
  return static_cast<uint8_t>(left ^ ((left ^ other) & -(std::min(toAbove, toCorner) < toLeft)));
}

/* Calls step(i, prediction) for each byte of a row. Predictions are computed from the unencoded bytes in
 * `row`; when decoding, `step` must store them there as it goes. */
template <class Step>
void predictPng(int rule, const uint8_t* row, const uint8_t* above, size_t bytes, size_t pixel, Step step) {
  /* The number of bytes in the row's first pixel, which has no left neighbor. */
  size_t first = std::min(bytes, pixel);
  switch (rule) {
    case none:
      for (size_t i = 0; i < bytes; ++i) step(i, 0);
      break;
    case sub:
      for (size_t i = 0; i < first; ++i) step(i, 0);
      for (size_t i = first; i < bytes; ++i) step(i, row[i - pixel]);
      break;
    case up:
      for (size_t i = 0; i < bytes; ++i) step(i, above[i]);
      break;
    case average:
      for (size_t i = 0; i < first; ++i) step(i, above[i] / 2);
      for (size_t i = first; i < bytes; ++i) step(i, (row[i - pixel] + above[i]) / 2);
      break;
    case paeth:
      for (size_t i = 0; i < first; ++i) step(i, above[i]);
      for (size_t i = first; i < bytes; ++i) step(i, paethOf(row[i - pixel], above[i], above[i - pixel]));
  }
}

/* ---- The streams ---- */

class PredictorDecoder final : public DecodeFilter {
 public:
  PredictorDecoder(IOStm source, const PredictorParams& params)
      : DecodeFilter(std::move(source), RowShape(params).bytes),
        png_(params.predictor >= 10),
        shape_(params) {
    if (png_) above_.resize(shape_.bytes);
  }

 private:
  size_t Decode(uint8_t* data, size_t room) override {
    size_t count = 0;
    while (!over_ && room - count >= shape_.bytes) count += decodeRow(data + count);
    return count;
  }

  /* The last row may be cut short. */
  size_t decodeRow(uint8_t* row) {
    int rule = png_ ? source->GetByte() : 0;
    if (rule < 0 || rule > paeth) {
      over_ = true;
      broken |= rule > paeth;
      return 0;
    }
    size_t bytes = source->Read(row, shape_.bytes);
    over_ = bytes < shape_.bytes;
    if (png_) {
      predictPng(rule, row, above_.data(), bytes, shape_.pixel,
                 [row](size_t i, int prediction) { row[i] = static_cast<uint8_t>(row[i] + prediction); });
      std::memcpy(above_.data(), row, bytes);
    } else {
      decodeTiffRow(row, bytes, shape_, above_);
    }
    return bytes;
  }

  bool png_;
  RowShape shape_;
  Vector<uint8_t> above_; /* PNG: the previous row; TIFF: the previous sample of each color */
  bool over_ = false;
};

class PredictorEncoder final : public EncodeFilter {
 public:
  PredictorEncoder(IOStm target, const PredictorParams& params)
      : EncodeFilter(std::move(target), true, RowShape(params).bytes),
        png_(params.predictor >= 10),
        rule_(params.predictor == 15 ? sub : params.predictor - 10),
        shape_(params),
        row_(shape_.bytes) {
    if (png_) above_.resize(shape_.bytes);
  }

 private:
  size_t Encode(const uint8_t* data, size_t count) override {
    size_t taken = 0;
    for (; count - taken >= shape_.bytes; taken += shape_.bytes) encodeRow(data + taken, shape_.bytes);
    return taken;
  }
  void EncodeEnd(const uint8_t* data, size_t count) override {
    if (count > 0) encodeRow(data, count);
  }

  void encodeRow(const uint8_t* data, size_t bytes) {
    if (png_) {
      predictPng(rule_, data, above_.data(), bytes, shape_.pixel,
                 [&](size_t i, int prediction) { row_[i] = static_cast<uint8_t>(data[i] - prediction); });
      std::memcpy(above_.data(), data, bytes);
      target->PutByte(static_cast<uint8_t>(rule_));
    } else {
      std::memcpy(row_.data(), data, bytes);
      encodeTiffRow(row_.data(), bytes, shape_, above_);
    }
    target->Write(row_.data(), bytes);
  }

  bool png_;
  int rule_;
  RowShape shape_;
  Vector<uint8_t> above_;
  Vector<uint8_t> row_; /* the encoded row */
};

}  // namespace

void PredictorParams::check(BXErrorCode code) const {
  require(predictor >= 0 && (predictor <= 2 || (predictor >= 10 && predictor <= 15)), code);
  if (predictor < 2) return;
  require(columns >= 1 && colors >= 1, code);
  require(bitsPerComponent == 1 || bitsPerComponent == 2 || bitsPerComponent == 4 || bitsPerComponent == 8 ||
              bitsPerComponent == 16,
          code);
  const int64_t samplesPerRow = int64_t{columns} * colors;
  require(samplesPerRow <= limits::sampleRowBytes * 8 / bitsPerComponent, code);
}

IOStm PredictorNew(IOStm stream, const PredictorParams& params) {
  params.check();
  if (params.predictor < 2) return stream;
  if (stream->writes) return makeStream<PredictorEncoder>(std::move(stream), params);
  return makeStream<PredictorDecoder>(std::move(stream), params);
}

}  // namespace tovk
