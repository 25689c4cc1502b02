/*
 * Resamples rows of 8-bit samples, making each output sample a weighted mean of a window of source
 * samples. ScalerTaps works out where each window starts and what its samples weigh; Scaler uses
 * one such set for columns and one for rows. After `start` has sized the buffers, `row` pulls the
 * source rows it needs through the reader, sums them by weight and takes the means. The horizontal
 * filter runs before or after that sum, whichever means fewer runs.
 */
#include "platform/graphics/raster/scaler.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "platform/graphics/raster/pixel_rows.h"
#include "support/vectorized.h"

namespace tovk::graphics {
namespace {

// Sums start from this, so that the shift by 8 rounds to the nearest value instead of down.
constexpr int half = ScalerTaps::fullWeight / 2;
constexpr size_t padding = 4; /* bytes after a row, because 3-byte pixels are loaded as 4 bytes */

// 16 bits suffice only because the weights of one output sample add up to 256: 255 * 256 + 128 =
// 65408.
TOVK_VECTORIZED void addWeighted(uint16_t* __restrict sums, const uint8_t* __restrict row, uint16_t weight,
                                 size_t count) {
  for (size_t i = 0; i < count; ++i) sums[i] = static_cast<uint16_t>(sums[i] + row[i] * weight);
}

/* Writes the means, and resets the sums for the next row. */
TOVK_VECTORIZED void takeMeans(uint16_t* __restrict sums, uint8_t* __restrict means, size_t count) {
  for (size_t i = 0; i < count; ++i) {
    means[i] = static_cast<uint8_t>(sums[i] >> 8);
    sums[i] = half;
  }
}

/* `fixedTaps` lets the compiler unroll the common cases; 0 stands for any number. */
template <int fixedTaps>
void filterGray(const ScalerTaps& columns, const uint8_t* from, uint8_t* __restrict to) {
  const int taps = fixedTaps ? fixedTaps : columns.taps;
  const uint16_t* weights = columns.weights.data();
  for (const int start : columns.starts) {
    unsigned sum = half;
#pragma GCC unroll 5
    for (int k = 0; k < taps; ++k) sum += from[start + k] * weights[k];
    *to++ = static_cast<uint8_t>(sum >> 8);
    weights += taps;
  }
}

/* The four bytes of a pixel, spread to 16 bits each so that one multiplication weights them all. */
uint64_t spread(const uint8_t* pixel) {
  uint32_t bytes;
  std::memcpy(&bytes, pixel, sizeof bytes);
  // With the pixel's first byte lowest, the 16-bit lanes hold bytes 0, 2, 1 and 3, from low to
  // high.
  return (uint64_t{bytes} << 24 | bytes) & 0x00FF00FF00FF00FF;
}

// With 3 channels, the fourth lane holds a byte of the next pixel or of the padding, which the
// final memcpy drops. No lane carries into the next, since each stays within 65408.
template <int channels, int fixedTaps>
void filterColor(const ScalerTaps& columns, const uint8_t* from, uint8_t* __restrict to) {
  const int taps = fixedTaps ? fixedTaps : columns.taps;
  const uint16_t* weights = columns.weights.data();
  for (const int start : columns.starts) {
    uint64_t sum = half * uint64_t{0x0001000100010001};
#pragma GCC unroll 3
    for (int k = 0; k < taps; ++k) sum += spread(from + (start + k) * channels) * weights[k];
    sum = sum >> 8 & 0x00FF00FF00FF00FF;
    const uint32_t bytes = static_cast<uint32_t>(sum | sum >> 24);
    std::memcpy(to, &bytes, channels);
    to += channels;
    weights += taps;
  }
}

void filterAny(const ScalerTaps& columns, int channels, const uint8_t* from, uint8_t* to) {
  const uint16_t* weights = columns.weights.data();
  for (const int start : columns.starts) {
    for (int c = 0; c < channels; ++c) {
      unsigned sum = half;
      for (int k = 0; k < columns.taps; ++k) sum += from[size_t(start + k) * channels + c] * weights[k];
      *to++ = static_cast<uint8_t>(sum >> 8);
    }
    weights += columns.taps;
  }
}

using RowFilter = void (*)(const ScalerTaps& columns, const uint8_t* from, uint8_t* to);

/* Null for an unusual number of channels. */
RowFilter filterFor(int channels, int taps) {
  constexpr RowFilter gray[] = {filterGray<0>, filterGray<1>, filterGray<2>,
                                filterGray<3>, filterGray<4>, filterGray<5>};
  constexpr RowFilter three[] = {filterColor<3, 0>, filterColor<3, 1>, filterColor<3, 2>, filterColor<3, 3>};
  constexpr RowFilter four[] = {filterColor<4, 0>, filterColor<4, 1>, filterColor<4, 2>, filterColor<4, 3>};
  // Entry 0 reads the number of taps at run time, so 6 gray taps use filterGray<0>.
  auto pick = [&](const auto& filters) { return filters[taps < std::ssize(filters) ? taps : 0]; };
  return channels == 1 ? pick(gray) : channels == 3 ? pick(three) : channels == 4 ? pick(four) : nullptr;
}

}  // namespace

// Needs at least one output position, a nonempty source range and a step that is not negative,
// because `low` and `high` are taken from the first and last windows.
ScalerTaps::ScalerTaps(const ScalerAxis& axis) : step(axis.step), starts(axis.count) {
  constexpr double narrowest = 1.0 / 4096;
  constexpr double widest = 4 * fullWeight; /* weights are whole: at most fullWeight samples count anyway */
  const double samples = double(axis.high) - axis.low;
  const double window = std::clamp(axis.window, narrowest, std::min(samples, widest));
  // Aligned windows begin and end between samples. Any other may cut a sample at both ends: a
  // window of 2.5 from 0.8 to 3.3 touches four samples, hence the extra tap.
  const bool aligned =
      window == axis.step && window == std::floor(window) && axis.origin == std::floor(axis.origin);
  taps = static_cast<int>(std::min(samples, window == narrowest ? 1 : std::ceil(window) + (aligned ? 0 : 1)));
  weights.resize(static_cast<size_t>(axis.count) * taps);
  for (int i = 0; i < axis.count; ++i) {
    const double center = axis.origin + (double(axis.first) + i + 0.5) * axis.step;
    // Windows that would cross the end of the source are moved inward, not cut off. A lone
    // unaligned tap takes the sample under the center.
    const double left = std::clamp(taps == 1 && !aligned ? center : center - window / 2, double(axis.low),
                                   axis.high - window);
    // Moving the start back keeps all taps inside the source; samples before `left` then get
    // weight 0.
    starts[i] = std::min(static_cast<int>(std::floor(left)), axis.high - taps);
    int given = 0; /* rounding the running total makes the weights add up exactly */
    // A window of 1.5 from 0.75 has running totals 43, 213 and 256, so weights 43, 170 and 43.
    // Rounded separately they would be 43, 171 and 43, which is 257 and could overflow a 16-bit
    // sum.
    for (int k = 0; k < taps; ++k) {
      const double covered = k == taps - 1 ? 1 : std::clamp((starts[i] + k + 1 - left) / window, 0.0, 1.0);
      const int total = static_cast<int>(covered * fullWeight + 0.5);
      weights[static_cast<size_t>(i) * taps + k] = static_cast<uint16_t>(total - given);
      given = total;
    }
  }
  low = starts.front();
  high = starts.back() + taps;
  for (int& start : starts) start -= low;
}

void Scaler::start(int channels, ReadRow read) {
  channels_ = channels;
  read_ = std::move(read);
  // When rows are enlarged, several output rows share a source row, so it is scaled across once
  // and cached. Otherwise the rows are summed first, and only the result is scaled across.
  acrossFirst_ = rows_.step < 1;
  const size_t unscaled = static_cast<size_t>(columns_.high - columns_.low) * channels;
  sums_.assign(acrossFirst_ ? columns_.starts.size() * channels : unscaled, half);
  unscaled_.resize(unscaled + padding);
  for (SourceRow& row : recent_) row = {.bytes = std::vector<uint8_t>(sums_.size() + padding)};
}

/* Returns source row `y`, or null when it is missing. Two rows are cached, since adjacent output rows
 * share at most two. */
const uint8_t* Scaler::sourceRow(int y) {
  SourceRow& row = recent_[y & 1];
  if (!row.loaded || row.y != y) {
    row.y = y;
    row.loaded = true;
    // A missing row is remembered too, and is not requested again while it stays in its slot.
    row.present = read_(y, acrossFirst_ ? unscaled_.data() : row.bytes.data());
    if (row.present && acrossFirst_) scaleAcross(unscaled_.data(), row.bytes.data());
  }
  return row.present ? row.bytes.data() : nullptr;
}

// `from` needs `padding` readable bytes after its samples, but `to` receives exactly the output
// pixels.
void Scaler::scaleAcross(const uint8_t* from, uint8_t* to) const {
  const int samples = columns_.high - columns_.low;
  const size_t pixels = columns_.starts.size();
  /* Fast path for the blank rows of scanned pages. */
  if (channels_ == 1 && equalBytes(from, samples) == samples)
    std::memset(to, *from, pixels);
  else if (const RowFilter filter = filterFor(channels_, columns_.taps))
    filter(columns_, from, to);
  else
    filterAny(columns_, channels_, from, to);
}

bool Scaler::row(int index, uint8_t* out) {
  const uint16_t* weights = &rows_.weights[static_cast<size_t>(index) * rows_.taps];
  const uint8_t* last = nullptr;
  for (int k = 0; k < rows_.taps; ++k) {
    if (weights[k] == 0) continue;
    // A missing row is replaced by the last one present, which keeps the total weight whole. If
    // there is none yet, nothing has been added, so the sums are still ready for the next call.
    if (const uint8_t* source = sourceRow(rows_.low + rows_.starts[index] + k)) last = source;
    if (!last) return false;
    addWeighted(sums_.data(), last, weights[k], sums_.size());
  }
  takeMeans(sums_.data(), acrossFirst_ ? out : unscaled_.data(), sums_.size());
  if (!acrossFirst_) scaleAcross(unscaled_.data(), out);
  return true;
}

}  // namespace tovk::graphics
