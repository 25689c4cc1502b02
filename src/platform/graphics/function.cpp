/*
 * Evaluates functions that map numbers to numbers: tables of samples, exponential curves, and
 * stitched functions that hand each part of their domain to another function. The make functions
 * check the parts and return null for bad ones, so that constructors and evaluation can rely on
 * them. ApplyFunction is the way in: it works in batches, clips the inputs to the domain, calls
 * the evaluate of the subclass, and clips the results to the range. Sampled functions first locate
 * the cells of a whole batch, then interpolate by a method that depends on the number of inputs.
 */
#include "platform/graphics/function.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numeric>

#include "platform/graphics/limits.h"
#include "platform/graphics/paints/bit_reader.h"
#include "support/vectorized.h"

namespace tovk::graphics {
namespace {

/* NaN becomes the lower bound. */
float clip(float value, Interval to) { return value > to.low ? std::min(value, to.high) : to.low; }

// An interval of no width gives the low end of the target, which avoids a division by zero. The
// target may run backwards: 0.25 in 0..1 becomes 0.75 in 1..0. Values outside the source interval
// are extrapolated, so callers clip where it matters.
float interpolate(float v, Interval from, Interval to) {
  const float way = from.high - from.low;
  return way == 0 ? to.low : to.low + (v - from.low) * (to.high - to.low) / way;
}

// Enough for encode and decode intervals, which may run backwards.
bool areFinite(const std::vector<Interval>& intervals) {
  return std::all_of(intervals.begin(), intervals.end(),
                     [](Interval i) { return std::isfinite(i.low) && std::isfinite(i.high); });
}

// Needed for domains and ranges, because clipping expects the low end first.
bool areOrdered(const std::vector<Interval>& intervals) {
  return areFinite(intervals) &&
         std::all_of(intervals.begin(), intervals.end(), [](Interval i) { return i.low <= i.high; });
}

constexpr int pointsAtOnce = 64; /* the most points that are evaluated at a time */

/* Clips the numbers of `points` points; `bounds` has an interval for each number of a point. */
TOVK_VECTORIZED void clipAll(const float* from, float* to, std::span<const Interval> bounds, int points) {
  const size_t stride = bounds.size(), count = points * stride;
  // Comparing the list with itself shifted by one tells whether all intervals are equal; then one
  // plain loop does. An empty list, as for a function without a range, must not get to begin() +
  // 1, and leaves the numbers untouched.
  if (stride > 0 && std::equal(bounds.begin() + 1, bounds.end(), bounds.begin())) {
    const Interval common = bounds[0];
    for (size_t i = 0; i < count; ++i) to[i] = clip(from[i], common);
    return;
  }
  // Goes through one number of all points at a time, so that the interval is constant in the inner
  // loop.
  for (size_t k = 0; k < stride; ++k) {
    const Interval interval = bounds[k];
    for (size_t i = k; i < count; i += stride) to[i] = clip(from[i], interval);
  }
}

/* Where up to `pointsAtOnce` points lie in the table of a sampled function. Each point is in a cell of the
 * grid of samples. */
struct GridPlaces {
  uint32_t firstCorner[pointsAtOnce]; /* per point: the table index of its cell's lowest corner */
  float fractions[mostComponents]
                 [pointsAtOnce];  /* per input and point: the position in the cell, from 0 to 1 */
  uint32_t steps[mostComponents]; /* per input: the distance in the table to the next sample */
};

TOVK_VECTORIZED void locate(const SampledFunction& function, const float* in, int count, GridPlaces& places) {
  const int inputs = function.GetDimIn();
  std::fill_n(places.firstCorner, count, 0);
  // The outputs of a sample are adjacent and the first input varies fastest. With 2 outputs and
  // sizes 4 and 3, the steps are 2 and 8.
  uint32_t stride = function.GetDimOut();
  for (int input = 0; input < inputs; ++input) {
    // Cells start at a sample that has a successor, hence size - 2. An input with a single sample
    // gets cell 0.
    const int size = function.parts.sizes[input], lastCell = std::max(size - 2, 0);
    const Interval domain = function.domain[input], grid = {0, static_cast<float>(size - 1)};
    const Interval encode = function.parts.encode.empty() ? grid : function.parts.encode[input];
    for (int i = 0; i < count; ++i) {
      const float position = clip(interpolate(in[i * inputs + input], domain, encode), grid);
      // A position on the last sample belongs to the cell before it, with fraction 1, so that no
      // corner lies outside the grid. For size 3, position 2 becomes cell 1 and fraction 1.
      const int cell = std::min(static_cast<int>(position), lastCell);
      places.fractions[input][i] = position - static_cast<float>(cell);
      places.firstCorner[i] += cell * stride;
    }
    // With a single sample, the upper corner is the lower one again, so reading it stays inside
    // the table.
    places.steps[input] = size > 1 ? stride : 0;
    stride *= size;
  }
}

/* Outputs are interpolated this many at a time. A table has as many floats of padding at its end. */
constexpr int lanes = 4;
using Lanes = float __attribute__((vector_size(lanes * sizeof(float))));

/* Multilinear interpolation between all corners of each point's cell. */
template <int inputs>
void interpolateCorners(const float* table, const GridPlaces& places, int count, int outputs, float* out) {
  // Bit k of a corner's number tells whether it is at the upper sample of input k: corner 5 of 8
  // is up in inputs 0 and 2.
  constexpr int corners = 1 << inputs;
  uint32_t offsets[corners] = {};
  for (int corner = 0; corner < corners; ++corner)
    for (int input = 0; input < inputs; ++input)
      offsets[corner] += (corner >> input & 1) * places.steps[input];
  // Whole groups of lanes are stored, so a point may write up to 3 floats past its outputs. The
  // next point overwrites them, and the extra lanes take those of the last. Writing directly to
  // the caller's buffer could overrun it.
  float results[pointsAtOnce * mostComponents + lanes];
  for (int i = 0; i < count; ++i)
    for (int output = 0; output < outputs; output += lanes) {
      Lanes sum = {};
#pragma GCC unroll 16
      for (int corner = 0; corner < corners; ++corner) {
        // The product of the distances from the opposite sides: with fractions 0.25 and 0.5,
        // corner 1 weighs 0.25 * 0.5 = 0.125.
        float weight = 1;
#pragma GCC unroll 4
        for (int input = 0; input < inputs; ++input)
          weight *= corner >> input & 1 ? places.fractions[input][i] : 1 - places.fractions[input][i];
        Lanes samples;
        // The last group may read past the final sample, into the padding of the table. The copy
        // also allows for unaligned addresses.
        std::memcpy(&samples, table + places.firstCorner[i] + offsets[corner] + output, sizeof samples);
        sum += weight * samples;
      }
      std::memcpy(results + i * outputs + output, &sum, sizeof sum);
    }
  std::copy_n(results, count * outputs, out);
}

constexpr int mostSplitInputs = 8; /* interpolateCell reads up to 2 to this power corners */

/* Multilinear interpolation of point number `i` for any number of inputs. Inputs that lie on a sample, such
 * as unused inks, cost nothing. Returns false when more than `mostSplitInputs` lie between two samples. */
bool interpolateCell(const float* table, const GridPlaces& places, int i, int inputs, std::span<float> out) {
  uint32_t corners[1 << mostSplitInputs];
  float weights[1 << mostSplitInputs];
  // Starts with one corner of full weight. An input between two samples doubles the list;
  // fractions 0.25 and then 0.5 turn the weights 1 into 0.75, 0.25 and then 0.375, 0.125, 0.375,
  // 0.125.
  corners[0] = places.firstCorner[i];
  weights[0] = 1;
  size_t count = 1;
  for (int input = 0; input < inputs; ++input) {
    const float fraction = places.fractions[input][i];
    const uint32_t step = places.steps[input];
    if (fraction == 0) continue;
    // The point is on the upper sample, so all corners move there and the list does not grow.
    if (fraction == 1) {
      for (size_t k = 0; k < count; ++k) corners[k] += step;
      continue;
    }
    // Comes after the two cases above, so that with a full list, inputs that lie on a sample are
    // still accepted.
    if (count == std::size(corners)) return false;
    for (size_t k = 0; k < count; ++k) {
      corners[count + k] = corners[k] + step;
      // Must precede the next line, which scales the weight it reads.
      weights[count + k] = weights[k] * fraction;
      weights[k] *= 1 - fraction;
    }
    count *= 2;
  }
  for (size_t output = 0; output < out.size(); output += lanes) {
    Lanes sum = {};
    for (size_t k = 0; k < count; ++k) {
      Lanes samples;
      std::memcpy(&samples, table + corners[k] + output, sizeof samples);
      sum += weights[k] * samples;
    }
    // This writes to the caller's buffer, so the last group is cut: 5 outputs are stored as 4 and
    // 1.
    std::memcpy(&out[output], &sum, std::min<size_t>(lanes, out.size() - output) * sizeof(float));
  }
  return true;
}

/* Simplex interpolation of point number `i`, which reads only `inputs` + 1 corners of its cell. */
void interpolateSimplex(const float* table, const GridPlaces& places, int i, int inputs,
                        std::span<float> out) {
  int order[mostComponents];
  // Walks from the lowest corner to the highest, stepping along the input with the largest
  // fraction first. A corner weighs the drop from one fraction to the next: 0.2 and 0.7 give the
  // order 1, 0 and the weights 0.3, 0.5 and 0.2, which add up to 1.
  std::iota(order, order + inputs, 0);
  std::sort(order, order + inputs,
            [&](int a, int b) { return places.fractions[a][i] > places.fractions[b][i]; });
  std::ranges::fill(out, 0.0f);
  const float* corner = table + places.firstCorner[i];
  float before = 1;
  for (int k = 0; k <= inputs; ++k) {
    const float next = k < inputs ? places.fractions[order[k]][i] : 0;
    for (size_t j = 0; j < out.size(); ++j) out[j] += (before - next) * corner[j];
    // The last corner has no input left to step along.
    if (k < inputs) corner += places.steps[order[k]];
    before = next;
  }
}

}  // namespace

void Function::ApplyFunction(const float* in, float* out, int count) const {
  // The batch size keeps this buffer, and those of the sampled functions, at a fixed size on the
  // stack. 150 points are done as 64, 64 and 22.
  float clipped[pointsAtOnce * mostComponents];
  for (; count > 0; count -= pointsAtOnce) {
    const int points = std::min(count, pointsAtOnce);
    clipAll(in, clipped, domain, points);
    evaluate(clipped, out, points);
    // Clips in place; without a range, this does nothing.
    clipAll(out, out, range, points);
    in += points * GetDimIn();
    out += points * outputs_;
  }
}

bool FunctionEqual(const FunctionRef& a, const FunctionRef& b) {
  if (a == b) return true;
  // The type is compared before sameParts, which casts the other function without a check. One
  // null and one function are unequal, two nulls equal.
  return a && b && a->type == b->type && a->domain == b->domain && a->range == b->range &&
         a->outputs_ == b->outputs_ && a->sameParts(*b);
}

int applyAll(const FunctionList& functions, const float* in, float* out) {
  int count = 0;
  for (const FunctionRef& function : functions) {
    // Stops at the first function whose outputs would not fit, so `out` needs room for
    // mostComponents numbers and the result tells how many were written. All functions get the
    // same input.
    if (count + function->GetDimOut() > mostComponents) break;
    function->ApplyFunction(in, out + count);
    count += function->GetDimOut();
  }
  return count;
}

/* ---- Sampled ---- */

TAVRef<SampledFunction> SampledFunction::make(std::vector<Interval> domain, std::vector<Interval> range,
                                              Parts parts) {
  const size_t m = domain.size(), n = range.size();
  if (m < 1 || m > mostComponents || n < 1 || n > mostComponents || parts.sizes.size() != m) return {};
  if (!areOrdered(domain) || !areOrdered(range) || !areFinite(parts.encode) || !areFinite(parts.decode))
    return {};
  // Both lists may be left out: encode then defaults to the whole grid, and decode to the range.
  if ((!parts.encode.empty() && parts.encode.size() != m) ||
      (!parts.decode.empty() && parts.decode.size() != n))
    return {};
  if (!BitReader::isWidth(parts.samples.bits)) return {};
  size_t count = n;
  for (int size : parts.sizes) {
    // The product is checked at each step, before a wrapped value could pass for a small table.
    if (size < 1 || __builtin_mul_overflow(count, static_cast<size_t>(size), &count)) return {};
    if (count > limits::functionSamples) return {};
  }
  // Samples are one stream of bits without padding: 12 samples of 12 bits need 18 bytes.
  if (count * parts.samples.bits > parts.samples.data.size() * 8) return {};
  return TAVMake<SampledFunction>(std::move(domain), std::move(range), std::move(parts));
}

// The range is copied to the base, not moved, because the body still needs its size.
SampledFunction::SampledFunction(std::vector<Interval> domain, std::vector<Interval> range, Parts given)
    : Function(sampled, std::move(domain), range, static_cast<int>(range.size())), parts(std::move(given)) {
  size_t count = range.size();
  for (int size : parts.sizes) count *= size;
  // The additional lanes are the padding that the interpolation reads beyond the last sample.
  table_.resize(count + lanes);
  size_ = count;
  // Grows with the corners to read: 1 for up to 4 inputs, 4 for 6 inputs, and 16 from 8 inputs on.
  cost_ = 1 << std::clamp(GetDimIn() - 4, 0, mostSplitInputs - 4);
  BitReader bits(parts.samples.data.data(), parts.samples.data.size());
  // The largest sample maps to the high end of decode. With 8 bits and 0..1, the sample 51 becomes
  // 51 / 255 = 0.2.
  const double highest = std::ldexp(1.0, parts.samples.bits) - 1;
  const std::vector<Interval>& decode = parts.decode.empty() ? this->range : parts.decode;
  for (size_t i = 0; i < count; ++i) {
    const Interval to = decode[i % range.size()];
    table_[i] = static_cast<float>(to.low + bits.read(parts.samples.bits) * (to.high - to.low) / highest);
  }
}

/* A cell has 2 to the power of the inputs corners, so points between very many are interpolated between a few
 * of them. */
void SampledFunction::evaluate(const float* in, float* out, int count) const {
  GridPlaces places;
  locate(*this, in, count, places);
  const int outputs = GetDimOut();
  // Up to 4 inputs, at most 16 corners, the number of inputs is a compile-time constant and the
  // loops can be unrolled.
  switch (GetDimIn()) {
    case 1: return interpolateCorners<1>(table_.data(), places, count, outputs, out);
    case 2: return interpolateCorners<2>(table_.data(), places, count, outputs, out);
    case 3: return interpolateCorners<3>(table_.data(), places, count, outputs, out);
    case 4: return interpolateCorners<4>(table_.data(), places, count, outputs, out);
  }
  for (int i = 0; i < count; ++i) {
    const std::span results(out + i * outputs, outputs);
    // On failure, interpolateCell has not written any results, and the simplex method fills them
    // all.
    if (!interpolateCell(table_.data(), places, i, GetDimIn(), results))
      interpolateSimplex(table_.data(), places, i, GetDimIn(), results);
  }
}

bool SampledFunction::sameParts(const Function& other) const {
  const auto& that = static_cast<const SampledFunction&>(other);
  // The decoded tables are compared, not the raw samples, so functions whose packing differs but
  // whose values agree are equal.
  return parts.order == that.parts.order && parts.encode == that.parts.encode &&
         parts.sizes == that.parts.sizes && table_ == that.table_;
}

/* ---- Exponential ---- */

TAVRef<InterpolationFunction> InterpolationFunction::make(Interval domain, std::vector<Interval> range,
                                                          Parts parts) {
  const size_t n = parts.c0.size();
  // The length of c0 sets the number of outputs. The range may be empty, and then results are not
  // clipped.
  if (n < 1 || n > mostComponents || parts.c1.size() != n || (!range.empty() && range.size() != n)) return {};
  if (!areOrdered({domain}) || !areOrdered(range)) return {};
  return TAVMake<InterpolationFunction>(domain, std::move(range), std::move(parts));
}

// The base is initialized before `parts`, so c0 can be counted here before `given` is moved.
InterpolationFunction::InterpolationFunction(Interval domain, std::vector<Interval> range, Parts given)
    : Function(exponential, {domain}, std::move(range), static_cast<int>(given.c0.size())),
      parts(std::move(given)) {}

void InterpolationFunction::evaluate(const float* in, float* out, int count) const {
  for (int point = 0; point < count; ++point) {
    float power = parts.exponent == 1 ? in[point] : std::pow(in[point], parts.exponent);
    // Zero to a negative power is infinite, and a negative number to a fractional power is NaN;
    // both give c0. Otherwise, with c0 = 0.2, c1 = 1 and exponent 2, the input 0.5 gives 0.2 +
    // 0.25 * 0.8 = 0.4.
    if (!std::isfinite(power)) power = 0;
    for (size_t i = 0; i < parts.c0.size(); ++i) *out++ = parts.c0[i] + power * (parts.c1[i] - parts.c0[i]);
  }
}

bool InterpolationFunction::sameParts(const Function& other) const {
  return parts == static_cast<const InterpolationFunction&>(other).parts;
}

/* ---- Stitching ---- */

TAVRef<StitchingFunction> StitchingFunction::make(Interval domain, std::vector<Interval> range, Parts parts) {
  const size_t k = parts.functions.size();
  // The bounds are the inner borders, so there is one fewer than functions.
  if (k < 1 || parts.bounds.size() + 1 != k || parts.encode.size() != k) return {};
  if (!areOrdered({domain}) || !areOrdered(range) || !areFinite(parts.encode)) return {};
  for (const FunctionRef& function : parts.functions) {
    // The first function is tested for null before its outputs serve as the measure for the
    // others.
    if (!function || function->GetDimIn() != 1 || function->GetDimOut() != parts.functions[0]->GetDimOut())
      return {};
    // Limits the nesting, and with it the recursion of evaluate and of the comparison.
    if (function->type == stitching &&
        static_cast<StitchingFunction&>(*function).depth() >= limits::functionDepth)
      return {};
  }
  if (!range.empty() && static_cast<int>(range.size()) != parts.functions[0]->GetDimOut()) return {};
  return TAVMake<StitchingFunction>(domain, std::move(range), std::move(parts));
}

StitchingFunction::StitchingFunction(Interval domain, std::vector<Interval> range, Parts given)
    : Function(stitching, {domain}, std::move(range), given.functions[0]->GetDimOut()),
      parts(std::move(given)) {
  constexpr size_t sizeOfPart = 64; /* the fixed overhead of a subfunction, counted in samples */
  for (const FunctionRef& function : parts.functions) {
    if (function->type == stitching)
      depth_ = std::max(depth_, 1 + static_cast<StitchingFunction&>(*function).depth_);
    // A point runs through one subfunction, so the costliest one counts, while the sizes add up
    // because all are held.
    cost_ = std::max(cost_, function->cost());
    size_ += function->size() + sizeOfPart;
  }
}

void StitchingFunction::evaluate(const float* in, float* out, int count) const {
  const std::vector<float>& bounds = parts.bounds;
  for (int point = 0; point < count; ++point) {
    // A value equal to a bound belongs to the part above it. With the single bound 0.5, the input
    // 0.5 picks function 1.
    const size_t i = std::upper_bound(bounds.begin(), bounds.end(), in[point]) - bounds.begin();
    // The domain closes the first and the last part. With domain 0..1, bound 0.5 and encode 0..1,
    // the input 0.6 lies in 0.5..1 and is passed on as 0.2.
    const Interval part{i ? bounds[i - 1] : domain[0].low, i < bounds.size() ? bounds[i] : domain[0].high};
    const float encoded = interpolate(in[point], part, parts.encode[i]);
    // Points go one by one, since neighbors may fall into different parts.
    parts.functions[i]->ApplyFunction(&encoded, out + point * GetDimOut());
  }
}

bool StitchingFunction::sameParts(const Function& other) const {
  const Parts& that = static_cast<const StitchingFunction&>(other).parts;
  // Recurses into nested functions; passing both ends also makes lists of different lengths
  // unequal.
  return parts.bounds == that.bounds && parts.encode == that.encode &&
         std::equal(parts.functions.begin(), parts.functions.end(), that.functions.begin(),
                    that.functions.end(), FunctionEqual);
}

}  // namespace tovk::graphics
