/* Writes functions as the function dictionaries that shadings use. A function that PostScript lacks or
 * would reject is converted to a sampled function. */
#include <algorithm>

#include "printing/port/data_writers.h"
#include "printing/port/functions/functions.h"
#include "printing/port/print_port.h"

namespace tovk {
namespace {

using graphics::Interval;

// Points along each input before gridSizeOf reduces them. Two inputs multiply, so 256 by 256
// already gives 65536 evaluations, against 1024 for one input.
constexpr int samplesOfOneInput = 1024, samplesOfTwoInputs = 256;

/* Counts the work that functions make for the page, in steps of about a nanosecond. */
void chargePage(PDPSPrintPortImpl& port, double steps) {
  constexpr double mostStepsOfPage = 1 << 30;
  // The total is kept in the port, so many cheap functions can use up the budget together just as
  // one costly function can.
  port.sampledSteps += steps;
  require(port.sampledSteps <= mostStepsOfPage, err::tooComplex);
}

/* Returns the number of grid points along each input: fewer for a function that takes long to evaluate. */
int gridSizeOf(size_t inputs, int cost, PDPSPrintPortImpl& port) {
  // With two inputs, a cost of 512 just fits: 65536 * 512 is 1 << 25. A cost of 600 gives about 39
  // million steps, so the size halves to 128 and the steps fall to about 10 million.
  constexpr double mostSteps = 1 << 25;
  constexpr int least = 16;
  int size = inputs == 1 ? samplesOfOneInput : samplesOfTwoInputs;
  const auto steps = [&] { return std::pow(size, inputs) * cost; };
  while (size > least && steps() > mostSteps) size /= 2;
  // Charged before any evaluation, so a function that is still too costly at the least size raises
  // err::tooComplex instead of running.
  chargePage(port, steps());
  return size;
}

/* Calls `visit` for each point of a grid over the domain, the first input varying fastest. */
void forEachGridPoint(std::span<const Interval> domain, int size,
                      const std::function<void(const float*)>& visit) {
  auto along = [&](size_t input, int step) {
    // Computed in double, because the width of a very wide domain can overflow a float. Dividing
    // by size - 1 puts the first and last points on the two ends of the domain.
    return static_cast<float>(domain[input].low +
                              (double{domain[input].high} - domain[input].low) * step / (size - 1));
  };
  for (int y = 0; y < (domain.size() == 2 ? size : 1); ++y)
    for (int x = 0; x < size; ++x) {
      // With one input both entries come from domain[0], and the second is merely its low end,
      // which a function of one input does not read.
      const float point[] = {along(0, x), along(domain.size() - 1, y)};
      visit(point);
    }
}

// Returns the declared range, or else one found by evaluating the function on a grid. A peak
// between grid points is missed, and sampleOf later clamps to the range found.
std::vector<Interval> rangeOfResults(const graphics::Function& function) {
  if (!function.range.empty()) return function.range;
  std::vector<Interval> range(static_cast<size_t>(function.GetDimOut()));
  forEachGridPoint(function.domain, samplesOfOneInput, [&](const float* in) {
    float out[graphics::mostComponents];
    function.ApplyFunction(in, out);
    for (size_t i = 0; i < range.size(); ++i)
      range[i] = {std::min(range[i].low, out[i]), std::max(range[i].high, out[i])};
  });
  return range;
}

/* Whether Encode keeps the input of each subfunction within its domain, apart from rounding. PDF clips such
 * an input, but a printer may stop with an error. */
bool encodesIntoDomains(const graphics::StitchingFunction::Parts& parts) {
  constexpr float tolerance = 0.001f;
  for (size_t i = 0; i < std::min(parts.functions.size(), parts.encode.size()); ++i) {
    const Interval domain = parts.functions[i]->domain[0];
    // Encode may run backwards, so its ends are ordered first: [1 0] fits a subfunction domain of
    // [0 1], while [0 2] does not.
    const auto [low, high] = std::minmax(parts.encode[i].low, parts.encode[i].high);
    if (low < domain.low - tolerance || high > domain.high + tolerance) return false;
  }
  return true;
}

// Decides whether WriteFunctionDict can write the function in its own form. Types not handled
// here, such as calculator functions, give false and are sampled.
bool printerTakes(const graphics::Function& function) {
  const Interval domain = function.domain[0];
  if (function.type == graphics::Function::exponential) {
    const float exponent = static_cast<const graphics::InterpolationFunction&>(function).parts.exponent;
    // A negative input has no real power for a fractional exponent, and 0 has none for a negative
    // exponent.
    return exponent > 0 && domain.low >= 0;
  }
  if (function.type == graphics::Function::stitching) {
    const auto& parts = static_cast<const graphics::StitchingFunction&>(function).parts;
    const std::vector<float>& bounds = parts.bounds;
    return encodesIntoDomains(parts) && domain.low < domain.high &&
           std::is_sorted(bounds.begin(), bounds.end()) &&
           (bounds.empty() || (bounds.front() >= domain.low && bounds.back() <= domain.high));
  }
  return function.type == graphics::Function::sampled;
}

void writeSampled(PDPSPrintPortImpl& port, const graphics::SampledFunction::Parts& parts) {
  // At this rate the page budget of 1 << 30 steps allows 16777216 bytes of sample data.
  constexpr double stepsToWriteByte = 64;
  chargePage(port, stepsToWriteByte * static_cast<double>(parts.samples.data.size()));
  PSOutput& out = port.out;
  out.print("/FunctionType 0 /BitsPerSample %d /Size [", parts.samples.bits);
  for (const int size : parts.sizes) out.print("%d ", size);
  out.print("]\n");
  if (!parts.encode.empty()) writeIntervals(out, "Encode", parts.encode);
  if (!parts.decode.empty()) writeIntervals(out, "Decode", parts.decode);
  out.print("/DataSource ");
  WriteData(out, {parts.samples.data.data(), parts.samples.data.size()});
}

void writeExponential(PSOutput& out, const graphics::InterpolationFunction::Parts& parts) {
  out.print("/FunctionType 2 /N %F /C0 [", parts.exponent);
  for (const float value : parts.c0) out.print("%F ", value);
  out.print("] /C1 [");
  for (const float value : parts.c1) out.print("%F ", value);
  out.print("]");
}

void writeStitching(PDPSPrintPortImpl& port, const graphics::StitchingFunction::Parts& parts) {
  PSOutput& out = port.out;
  out.print("/FunctionType 3 /Bounds [");
  for (const float bound : parts.bounds) out.print("%F ", bound);
  out.print("]\n");
  writeIntervals(out, "Encode", parts.encode);
  out.print("/Functions [\n");
  for (const graphics::FunctionRef& part : parts.functions) {
    // printerTakes does not look at the types of the parts, so each is written as a function
    // dictionary in its own right.
    WritePSFunction(port, part, ResKind::shadingFunction);
    out.print("\n");
  }
  out.print("]");
}

/* Evaluates a function on a grid of `size` points along each input. Returns one byte for each result, in
 * which 0 to 255 spans that result's `range`. */
Vector<uint8_t> SampleFunctionToStream(std::span<const Interval> domain, std::span<const Interval> range,
                                       int size,
                                       const std::function<void(const float* in, float* out)>& evaluate) {
  Vector<uint8_t> samples;
  forEachGridPoint(domain, size, [&](const float* in) {
    float results[graphics::mostComponents] = {};
    evaluate(in, results);
    // The results of one point are stored side by side, before those of the next point.
    for (size_t i = 0; i < range.size(); ++i)
      samples.push_back(static_cast<uint8_t>(sampleOf(results[i], range[i], 255)));
  });
  return samples;
}

}  // namespace

uint32_t sampleOf(double value, Interval range, uint32_t highest) {
  const double part = (value - range.low) / (double{range.high} - range.low);
  // Adding 0.5 rounds to nearest: 0 in the range [-1 1] with highest 255 gives 127.5, stored as
  // 128. If the range has no width, 0 / 0 is NaN, which fails the comparison and gives 0.
  return part > 0 ? static_cast<uint32_t>(std::min(part, 1.0) * highest + 0.5) : 0;
}

void WriteSampledFunctionDict(PDPSPrintPortImpl& port, std::span<const Interval> domain,
                              std::span<const Interval> range, int cost,
                              const std::function<void(const float* in, float* out)>& evaluate) {
  PSOutput& out = port.out;
  // Must come first, since the same size goes into the dictionary and into the sampling. Without
  // Encode and Decode entries, the printer maps Domain onto the whole grid and the bytes onto
  // Range, the inverse of sampleOf.
  const int size = gridSizeOf(domain.size(), cost, port);
  out.print("<< /FunctionType 0 /BitsPerSample 8 /Size [");
  for (size_t i = 0; i < domain.size(); ++i) out.print("%d ", size);
  out.print("]\n");
  writeIntervals(out, "Domain", domain);
  writeIntervals(out, "Range", range);
  out.print("/DataSource ");
  WriteData(out, SampleFunctionToStream(domain, range, size, evaluate));
  PSWriteDictEnd(out);
}

void WriteFunctionDict(PDPSPrintPortImpl& port, const graphics::FunctionRef& function) {
  PSOutput& out = port.out;
  // forEachGridPoint can only walk grids of one or two inputs.
  require(function->GetDimIn() <= 2, err::invalidFunction);
  if (!printerTakes(*function))
    return WriteSampledFunctionDict(
        port, function->domain, rangeOfResults(*function), function->cost(),
        [&](const float* in, float* results) { function->ApplyFunction(in, results); });
  out.print("<< ");
  writeIntervals(out, "Domain", function->domain);
  if (!function->range.empty()) writeIntervals(out, "Range", function->range);
  if (function->type == graphics::Function::sampled)
    writeSampled(port, static_cast<const graphics::SampledFunction&>(*function).parts);
  else if (function->type == graphics::Function::exponential)
    writeExponential(out, static_cast<const graphics::InterpolationFunction&>(*function).parts);
  else
    writeStitching(port, static_cast<const graphics::StitchingFunction&>(*function).parts);
  PSWriteDictEnd(out);
}

}  // namespace tovk
