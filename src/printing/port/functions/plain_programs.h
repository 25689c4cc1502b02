/* A calculator function whose program cannot fail goes to the printer as it is. Printers run such a procedure
 * fast, and some know it for a function and need not sample it. */
#pragma once

#include <optional>

#include "platform/graphics/function.h"

namespace tovk {

/* The program, with its inputs and results clipped. Empty unless it is sure to find the operands that it
 * needs, and to leave just its results. */
std::optional<graphics::CalculatorFunction::Program> plainProgramOf(
    const graphics::CalculatorFunction& function);

}  // namespace tovk
