/* Writes PDF functions as PostScript. The code is generated from the parsed function, never copied from
 * the document's stream. */
#pragma once

#include <functional>

#include "graphics/resources/resource_kinds.h"
#include "platform/graphics/function.h"
#include "printing/port/output.h"

namespace tovk {

class PDPSPrintPortImpl;

/* Writes PostScript that pushes the function: a LanguageLevel 3 function dictionary for
 * ResKind::shadingFunction, otherwise a procedure. Large functions are defined once and then referred to
 * by name. */
void WritePSFunction(PDPSPrintPortImpl& port, const graphics::FunctionRef& function, ResKind kind);

/* Like WritePSFunction, but always writes the function in full, never a reference to an earlier definition.
 */
void WritePSInline(PDPSPrintPortImpl& port, const graphics::FunctionRef& function, ResKind kind);
/* Writes the function as a LanguageLevel 3 function dictionary. */
void WriteFunctionDict(PDPSPrintPortImpl& port, const graphics::FunctionRef& function);

/* Writes a sampled function dictionary by sampling `evaluate`, which takes one or two inputs. `cost` is that
 * of one evaluation, as graphics::Function::cost counts it. */
void WriteSampledFunctionDict(PDPSPrintPortImpl& port, std::span<const graphics::Interval> domain,
                              std::span<const graphics::Interval> range, int cost,
                              const std::function<void(const float* in, float* out)>& evaluate);

/* Writes "/key [low high ...]" and a newline. */
void writeIntervals(PSOutput& out, const char* key, std::span<const graphics::Interval> intervals);

/* Maps `value` linearly from `range` to an integer from 0 to `highest`, clamping it. */
uint32_t sampleOf(double value, graphics::Interval range, uint32_t highest);

}  // namespace tovk
