#include "platform/graphics/function.h"

#include <algorithm>
#include <cmath>

#include "platform/graphics/limits.h"
#include "platform/graphics/paints/bit_reader.h"

namespace tovk::graphics {
namespace {

/* NaN becomes the lower bound. */
float clip(float value, Interval to) { return value > to.low ? std::min(value, to.high) : to.low; }

float interpolate(float v, Interval from, Interval to) {
  const float way = from.high - from.low;
  return way == 0 ? to.low : to.low + (v - from.low) * (to.high - to.low) / way;
}

bool areFinite(const std::vector<Interval>& intervals) {
  return std::all_of(intervals.begin(), intervals.end(),
                     [](Interval i) { return std::isfinite(i.low) && std::isfinite(i.high); });
}

bool areOrdered(const std::vector<Interval>& intervals) {
  return areFinite(intervals) &&
         std::all_of(intervals.begin(), intervals.end(), [](Interval i) { return i.low <= i.high; });
}

}  // namespace

void Function::ApplyFunction(const float* in, float* out, int count) const {
  constexpr int chunk = 64;
  const auto clipAll = [](const float* from, float* to, const std::vector<Interval>& bounds, int points) {
    for (size_t k = 0, stride = bounds.size(); k < stride; ++k) {
      const Interval interval = bounds[k];
      for (size_t i = k; i < points * stride; i += stride) to[i] = clip(from[i], interval);
    }
  };
  float clipped[chunk * mostComponents];
  for (; count > 0; count -= chunk) {
    const int points = std::min(count, chunk);
    clipAll(in, clipped, domain, points);
    evaluate(clipped, out, points);
    clipAll(out, out, range, points);
    in += points * GetDimIn();
    out += points * outputs_;
  }
}

bool FunctionEqual(const FunctionRef& a, const FunctionRef& b) {
  if (a == b) return true;
  return a && b && a->type == b->type && a->domain == b->domain && a->range == b->range &&
         a->outputs_ == b->outputs_ && a->sameParts(*b);
}

int applyAll(const FunctionList& functions, const float* in, float* out) {
  int count = 0;
  for (const FunctionRef& function : functions) {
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
  if ((!parts.encode.empty() && parts.encode.size() != m) ||
      (!parts.decode.empty() && parts.decode.size() != n))
    return {};
  if (!BitReader::isWidth(parts.samples.bits)) return {};
  size_t count = n;
  for (int size : parts.sizes) {
    if (size < 1 || __builtin_mul_overflow(count, static_cast<size_t>(size), &count)) return {};
    if (count > limits::functionSamples) return {};
  }
  if (count * parts.samples.bits > parts.samples.data.size() * 8) return {};
  return TAVMake<SampledFunction>(std::move(domain), std::move(range), std::move(parts));
}

SampledFunction::SampledFunction(std::vector<Interval> domain, std::vector<Interval> range, Parts given)
    : Function(sampled, std::move(domain), range, static_cast<int>(range.size())), parts(std::move(given)) {
  size_t count = range.size();
  for (int size : parts.sizes) count *= size;
  table_.resize(count);
  size_ = count;
  BitReader bits(parts.samples.data.data(), parts.samples.data.size());
  const double highest = std::ldexp(1.0, parts.samples.bits) - 1;
  const std::vector<Interval>& decode = parts.decode.empty() ? this->range : parts.decode;
  for (size_t i = 0; i < count; ++i) {
    const Interval to = decode[i % range.size()];
    table_[i] = static_cast<float>(to.low + bits.read(parts.samples.bits) * (to.high - to.low) / highest);
  }
}

void SampledFunction::evaluate(const float* in, float* out, int count) const {
  for (int i = 0; i < count; ++i) interpolateAt(in + i * GetDimIn(), out + i * GetDimOut());
}

/* Interpolates the samples at the point `in`, which has m inputs. Up to four inputs, the interpolation is
 * multilinear, between the 2^m surrounding samples. With more, simplex interpolation is used, which reads
 * only m + 1 samples. */
void SampledFunction::interpolateAt(const float* in, float* out) const {
  const int m = GetDimIn(), n = GetDimOut();
  size_t base = 0, step[mostComponents];
  float part[mostComponents];
  size_t stride = n;
  for (int i = 0; i < m; ++i) {
    const int size = parts.sizes[i];
    const float last = static_cast<float>(size - 1);
    const Interval to = parts.encode.empty() ? Interval{0, last} : parts.encode[i];
    const float at = clip(interpolate(in[i], domain[i], to), {0, last});
    const int cell = std::min(static_cast<int>(at), std::max(size - 2, 0));
    part[i] = at - static_cast<float>(cell);
    base += cell * stride;
    step[i] = size > 1 ? stride : 0;
    stride *= size;
  }
  std::fill(out, out + n, 0.0f);
  auto add = [&](size_t corner, float weight) {
    for (int j = 0; j < n; ++j) out[j] += weight * table_[corner + j];
  };
  if (m <= 4) {
    for (int corner = 0; corner < 1 << m; ++corner) {
      float weight = 1;
      size_t at = base;
      for (int i = 0; i < m; ++i) {
        const bool far = corner >> i & 1;
        weight *= far ? part[i] : 1 - part[i];
        if (far) at += step[i];
      }
      if (weight != 0) add(at, weight);
    }
    return;
  }
  int order[mostComponents];
  for (int i = 0; i < m; ++i) order[i] = i;
  std::sort(order, order + m, [&](int a, int b) { return part[a] > part[b]; });
  float before = 1;
  for (int i = 0; i <= m; ++i) {
    const float next = i < m ? part[order[i]] : 0;
    add(base, before - next);
    if (i < m) base += step[order[i]];
    before = next;
  }
}

bool SampledFunction::sameParts(const Function& other) const {
  const auto& that = static_cast<const SampledFunction&>(other);
  return parts.order == that.parts.order && parts.encode == that.parts.encode &&
         parts.sizes == that.parts.sizes && table_ == that.table_;
}

/* ---- Exponential ---- */

TAVRef<ExponentialFunction> ExponentialFunction::make(Interval domain, std::vector<Interval> range,
                                                      Parts parts) {
  const size_t n = parts.c0.size();
  if (n < 1 || n > mostComponents || parts.c1.size() != n || (!range.empty() && range.size() != n)) return {};
  if (!areOrdered({domain}) || !areOrdered(range)) return {};
  return TAVMake<ExponentialFunction>(domain, std::move(range), std::move(parts));
}

ExponentialFunction::ExponentialFunction(Interval domain, std::vector<Interval> range, Parts given)
    : Function(exponential, {domain}, std::move(range), static_cast<int>(given.c0.size())),
      parts(std::move(given)) {}

void ExponentialFunction::evaluate(const float* in, float* out, int count) const {
  for (int point = 0; point < count; ++point) {
    float power = parts.exponent == 1 ? in[point] : std::pow(in[point], parts.exponent);
    if (!std::isfinite(power)) power = 0;
    for (size_t i = 0; i < parts.c0.size(); ++i) *out++ = parts.c0[i] + power * (parts.c1[i] - parts.c0[i]);
  }
}

bool ExponentialFunction::sameParts(const Function& other) const {
  return parts == static_cast<const ExponentialFunction&>(other).parts;
}

/* ---- Stitching ---- */

TAVRef<StitchingFunction> StitchingFunction::make(Interval domain, std::vector<Interval> range, Parts parts) {
  const size_t k = parts.functions.size();
  if (k < 1 || parts.bounds.size() + 1 != k || parts.encode.size() != k) return {};
  if (!areOrdered({domain}) || !areOrdered(range) || !areFinite(parts.encode)) return {};
  for (const FunctionRef& function : parts.functions) {
    if (!function || function->GetDimIn() != 1 || function->GetDimOut() != parts.functions[0]->GetDimOut())
      return {};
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
    cost_ = std::max(cost_, function->cost());
    size_ += function->size() + sizeOfPart;
  }
}

void StitchingFunction::evaluate(const float* in, float* out, int count) const {
  const std::vector<float>& bounds = parts.bounds;
  for (int point = 0; point < count; ++point) {
    const size_t i = std::upper_bound(bounds.begin(), bounds.end(), in[point]) - bounds.begin();
    const Interval part{i ? bounds[i - 1] : domain[0].low, i < bounds.size() ? bounds[i] : domain[0].high};
    const float encoded = interpolate(in[point], part, parts.encode[i]);
    parts.functions[i]->ApplyFunction(&encoded, out + point * GetDimOut());
  }
}

bool StitchingFunction::sameParts(const Function& other) const {
  const Parts& that = static_cast<const StitchingFunction&>(other).parts;
  return parts.bounds == that.bounds && parts.encode == that.encode &&
         std::equal(parts.functions.begin(), parts.functions.end(), that.functions.begin(),
                    that.functions.end(), FunctionEqual);
}

}  // namespace tovk::graphics
