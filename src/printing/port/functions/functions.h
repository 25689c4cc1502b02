/* Functions as PostScript. They are written from what the graphics manager holds, never from a stream of the
 * document, and none of them can stop the job. */
#pragma once

#include <functional>

#include "graphics/resources/resource_kinds.h"
#include "platform/graphics/function.h"
#include "printing/port/output.h"

namespace tovk {

class PDPSPrintPortImpl;

/* Leaves the function on the operand stack: for ResKind::shadingFunction a function dictionary of
 * LanguageLevel 3, else a procedure. What is large is defined once and then referred to. */
void WritePSFunction(PDPSPrintPortImpl& port, const graphics::FunctionRef& function, ResKind kind);

/* The two forms, always in full. */
void WriteFunctionProc(PDPSPrintPortImpl& port, const graphics::FunctionRef& function, ResKind kind);
void WriteFunctionDict(PDPSPrintPortImpl& port, const graphics::FunctionRef& function);

/* A function dictionary with the samples of `evaluate`, which takes one or two inputs. */
void WriteSampledFunctionDict(PSOutput& out, std::span<const graphics::Interval> domain,
                              std::span<const graphics::Interval> range,
                              const std::function<void(const float* in, float* out)>& evaluate);

/* "/key [low high ...]" and a line end. */
void writeIntervals(PSOutput& out, const char* key, std::span<const graphics::Interval> intervals);

/* Where `value` lies in `range`, as a whole number from 0 to `highest`. */
uint32_t sampleOf(double value, graphics::Interval range, uint32_t highest);

}  // namespace tovk
