/* Parses and writes the programs of PostScript calculator (type 4) functions. The predefined spot
 * functions are such programs too. */
#pragma once

#include <span>
#include <string_view>

#include "frame/bindings/qel.h"
#include "resources/spot_functions.h"
#include "support/streams/stream.h"
#include "tovk/kel.h"

namespace tovk {

using CalcProgram = qel::PostScriptCalculatorFunction::Program;

/* Reads the program in the stream of a type 4 function. Raises err::invalidFunction for a syntax error, and
 * err::outOfRange for a number that does not fit. */
CalcProgram KelCalculatorFunctionReadProgram(KelObj stream);

/* Writes a program in braces, 15 tokens to a line. */
void WriteCalculatorProgram(const CalcProgram& program, BXStmRec& text);

/* The predefined spot function of that name; empty for any other name. */
CQELFunction PDGetNamedFunction(BXAtom name);
/* The name of a function that PDGetNamedFunction returned; BXAtomNull for any other. */
BXAtom SpotFunctionNameOf(const CQELFunction& function);

}  // namespace tovk
