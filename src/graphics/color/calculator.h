/* Parses and writes the programs of PostScript calculator (type 4) functions. The predefined spot
 * functions are such programs too. */
#pragma once

#include <span>
#include <string_view>

#include "frame/bindings/qel.h"
#include "resources/spot_functions.h"
#include "support/streams/stream.h"

namespace tovk {

using CalcProgram = qel::CalculatorFunction::Program;

/* Reads a whole program, with its outer braces. Raises err::invalidFunction for anything else, and
 * err::outOfRange for a number that does not fit. */
CalcProgram CalcReadProgram(BXStmRec& text);

/* Writes a program in braces, 15 tokens to a line. */
void WriteCalculatorProgram(const CalcProgram& program, BXStmRec& text);

/* The predefined spot function of that name; empty for any other name. */
CQELFunction PDGetNamedFunction(BXAtom name);
/* The name of a function that PDGetNamedFunction returned; BXAtomNull for any other. */
BXAtom SpotFunctionNameOf(const CQELFunction& function);

}  // namespace tovk
