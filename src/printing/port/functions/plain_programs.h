/* A calculator (Type 4) function whose operators always find valid operands is sent as a plain PostScript
 * procedure. Printers run such a procedure quickly, and some recognize it as a function and avoid sampling
 * it. */
#pragma once

#include <optional>

#include "platform/graphics/function.h"

namespace tovk {

/* Returns the program with code added to clip its inputs and results. Empty unless static analysis shows
 * that every operator finds its operands, that no result leaves the range of PostScript reals, and that
 * exactly the results remain on the stack. */
std::optional<graphics::PostScriptCalculatorFunction::Program> plainProgramOf(
    const graphics::PostScriptCalculatorFunction& function);

}  // namespace tovk
