/* Writes functions as procedures: a dictionary of the function's parameters, evaluated by a procset
 * procedure. */
#include <numeric>

#include "graphics/color/calculator.h"
#include "graphics/color/function.h"
#include "platform/graphics/paints/bit_reader.h"
#include "printing/port/data_writers.h"
#include "printing/port/functions/functions.h"
#include "printing/port/functions/plain_programs.h"
#include "printing/port/print_port.h"
#include "printing/port/resources.h"

namespace tovk {
namespace {

using graphics::Interval;

// Each number gets a trailing space, so an empty list still yields a valid empty array.
void writeNumbers(PSOutput& out, const char* key, std::span<const float> numbers) {
  out.print("/%s [", key);
  for (const float number : numbers) out.print("%F ", number);
  out.print("]\n");
}

/* Writes the samples as one or two bytes each, split into strings of the size that `pdf_sample` expects. */
void WriteSampledFunctionProc(PSOutput& out, const graphics::SampledFunction& function) {
  constexpr size_t stringSize = 32768;
  const auto& parts = function.parts;
  const int bytes = parts.samples.bits > 8 ? 2 : 1;
  // Maps the largest sample to the largest value of the bytes sent, so that the Decode array keeps
  // its meaning. Samples of 4 bits give 255 / 15 = 17, and 15 becomes 255; samples of 12 bits go
  // to two bytes with 65535 / 4095.
  const double scale = (std::ldexp(1.0, 8 * bytes) - 1) / (std::ldexp(1.0, parts.samples.bits) - 1);
  std::vector<Interval> encode = parts.encode;
  out.print("/Bytes %d /Size [", bytes);
  for (const int size : parts.sizes) {
    out.print("%d ", size);
    // Without an Encode array, an input spans all samples of its dimension: a size of 5 gives 0 to
    // 4.
    if (parts.encode.empty()) encode.push_back({0, static_cast<float>(size - 1)});
  }
  out.print("]\n");
  writeIntervals(out, "Encode", encode);
  writeIntervals(out, "Decode", parts.decode.empty() ? function.range : parts.decode);

  out.print("/Samples [\n");
  graphics::BitReader reader(parts.samples.data.data(), parts.samples.data.size());
  // Counts samples, not bytes: sizes 2 and 3 with 3 outputs make 18. Data beyond that count is not
  // read.
  size_t left = std::accumulate(parts.sizes.begin(), parts.sizes.end(),
                                static_cast<size_t>(function.GetDimOut()), std::multiplies<size_t>());
  for (Vector<uint8_t> piece; left > 0; piece.clear()) {
    // The limit is tested before each sample, not each byte. As 32768 is even, a two-byte sample
    // is not split between strings; a full string holds 16384 of them.
    for (; left > 0 && piece.size() < stringSize; --left) {
      // Adding 0.5 rounds to the nearest value, where the cast alone would cut off the fraction.
      const auto sample = static_cast<uint32_t>(reader.read(parts.samples.bits) * scale + 0.5);
      if (bytes == 2) piece.push_back(static_cast<uint8_t>(sample >> 8));
      piece.push_back(static_cast<uint8_t>(sample));
    }
    PSWriteStreamAsString(out, piece);
  }
  out.print("]\n");
}

void writeExponential(PSOutput& out, const graphics::InterpolationFunction& function) {
  writeNumbers(out, "C0", function.parts.c0);
  writeNumbers(out, "C1", function.parts.c1);
  out.print("/N %F\n", function.parts.exponent);
}

void writeStitching(PDPSPrintPortImpl& port, const graphics::StitchingFunction& function, ResKind kind) {
  // Adds the ends of the domain to a copy, so that each part finds its interval between two
  // neighbors: a domain of 0 to 1 with the bound 0.5 gives [0 0.5 1].
  std::vector<float> bounds = function.parts.bounds;
  bounds.insert(bounds.begin(), function.domain[0].low);
  bounds.push_back(function.domain[0].high);
  writeNumbers(port.out, "Bounds", bounds);
  writeIntervals(port.out, "Encode", function.parts.encode);
  port.out.print("/Functions [\n");
  for (const graphics::FunctionRef& part : function.parts.functions) {
    // A part goes through the whole choice again, so it can become a reference, a plain procedure
    // or another stitching function.
    WritePSFunction(port, part, kind);
    port.out.print("\n");
  }
  port.out.print("]\n");
}

void PSWriteCalculatorProc(PSOutput& out, const CalcProgram& program) {
  WriteCalculatorProgram(program, out.stream());
  out.print(" bind\n");
}

/* Returns PostScript that pushes the device's default function, as saved by the procsets. */
const char* savedDefaultOf(ResKind kind) {
  switch (kind) {
    case ResKind::blackGeneration: return "/_defaultblackgeneration load ";
    case ResKind::transferFunction: return "/_defaulttransfer load ";
    case ResKind::undercolorRemoval: return "/_defaultundercolorremoval load ";
    // A kind with no saved default gets a procedure that leaves its operand unchanged.
    default: return "{} ";
  }
}

// Tries the shortest form first: an empty procedure, then a plain calculator procedure, and last
// an executable array that carries the parameters with it.
void WriteFunctionProc(PDPSPrintPortImpl& port, const graphics::FunctionRef& function, ResKind kind) {
  // Indexed by `function->type`, so the order must match the values of that enumeration.
  constexpr const char* procedures[] = {"applySampledFunc", "applyInterpFunc", "encodeInput applyStitchFunc",
                                        "applyCalculatorFunc"};
  PSOutput& out = port.out;
  if (IsIdentityFunction(*function)) return out.write("{} ");
  const auto* calculator = dynamic_cast<const graphics::PostScriptCalculatorFunction*>(function.get());
  if (const auto plain = calculator ? plainProgramOf(*calculator) : std::nullopt)
    return PSWriteCalculatorProc(out, *plain);
  out.print("[ << /DimOut %d ", function->GetDimOut());
  writeIntervals(out, "Domain", function->domain);
  writeIntervals(out, "Range", function->range);
  switch (function->type) {
    case graphics::Function::sampled:
      WriteSampledFunctionProc(out, static_cast<const graphics::SampledFunction&>(*function));
      break;
    case graphics::Function::exponential:
      writeExponential(out, static_cast<const graphics::InterpolationFunction&>(*function));
      break;
    case graphics::Function::stitching:
      writeStitching(port, static_cast<const graphics::StitchingFunction&>(*function), kind);
      break;
    case graphics::Function::calculator:
      out.print("/Program ");
      PSWriteCalculatorProc(out, calculator->program);
      break;
  }
  // Builds one procedure with the dictionary inside. `aload pop` spreads the elements of the bound
  // procedure after the dictionary, `]` collects them all, and `cvx` makes the array executable.
  // When it runs, it pushes the dictionary and `begin` opens it, so the procset finds the
  // parameters by name. `bind` has to come before `aload`, while there is still a procedure to
  // work on.
  out.print(">> {begin domainClip %s rangeClip end} bind aload pop ] cvx\n", procedures[function->type]);
}

}  // namespace

void writeIntervals(PSOutput& out, const char* key, std::span<const Interval> intervals) {
  out.print("/%s [", key);
  for (const Interval& interval : intervals) out.print("%F %F ", interval.low, interval.high);
  out.print("]\n");
}

void WritePSInline(PDPSPrintPortImpl& port, const graphics::FunctionRef& function, ResKind kind) {
  if (kind == ResKind::shadingFunction) return WriteFunctionDict(port, function);
  WriteFunctionProc(port, function, kind);
}

void WritePSFunction(PDPSPrintPortImpl& port, const graphics::FunctionRef& function, ResKind kind) {
  const bool asDict = kind == ResKind::shadingFunction;
  // Null and Default both stand for the device's own function, which is available only as a
  // procedure. For a shading function this test is skipped, so the caller must not pass null.
  const Resource<Function> source = Resource<Function>::ofContainer(function.get());
  if (!asDict && (!function || (source && source->name == atoms::Default)))
    return port.out.write(savedDefaultOf(kind));
  if (const BXAtom name = SpotFunctionNameOf(function); kind == ResKind::spotFunction && name != BXAtomNull)
    return port.out.print("/%a /Function findRes ", name);
  if (source && EmitPSRef(port, source->object(), kind)) return;
  auto write = [&] { WritePSInline(port, function, kind); };
  // An exponential function is written in place at each use, since its dictionary holds only a few
  // numbers. Other types go through `writeSharedObject`.
  if (function->type == graphics::Function::exponential) return write();
  writeSharedObject(port, function, kind, write);
}

}  // namespace tovk
