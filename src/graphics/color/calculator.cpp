#include "graphics/color/calculator.h"

#include <algorithm>

#include "graphics/color/color_state.h"
#include "graphics/conversion/kel_streams.h"
#include "graphics/error_codes.h"
#include "graphics/resources/damage.h"
#include "objects/syntax/tokenizer.h"
#include "platform/graphics/limits.h"
#include "support/atoms.h"
#include "support/limits.h"
#include "support/numbers.h"
#include "support/streams/kinds.h"
#include "support/streams/tokens.h"

namespace tovk {
namespace {

using Token = qel::PostScriptCalculatorFunction::Token;

/* The index of a name is its operator number in qel::PostScriptCalculatorFunction. */
constexpr std::string_view operatorNames[qel::PostScriptCalculatorFunction::operations] = {
    "abs",    "add",   "and", "atan", "bitshift", "ceiling", "copy", "cos", "cvi",      "cvr",
    "div",    "dup",   "eq",  "exch", "exp",      "floor",   "ge",   "gt",  "idiv",     "if",
    "ifelse", "index", "le",  "lt",   "ln",       "log",     "mod",  "mul", "ne",       "neg",
    "not",    "or",    "pop", "roll", "round",    "sin",     "sqrt", "sub", "truncate", "xor"};

/* Raises err::invalidFunction when `token` is no operator. */
int32_t CalcOperatorIndex(const KelToken& token) {
  const auto found =
      std::ranges::find_if(operatorNames, [&](std::string_view name) { return token.is(name); });
  require(found != std::end(operatorNames), err::invalidFunction);
  return static_cast<int32_t>(found - operatorNames);
}

class ProgramReader {
 public:
  explicit ProgramReader(BXStmRec& text) : text_(text) {}

  /* Parses a whole program, with its outer braces. */
  CalcProgram CalcProgramParse() {
    require(next().is("{"), err::invalidFunction);
    CalcProgram program = CalcParseProcedure(0);
    optionally([&] { require(next().type == KelTokenNone, err::invalidFunction); });
    return program;
  }

 private:
  const KelToken& next() {
    require(++tokens_ <= 2 * qel::limits::calculatorSteps, err::invalidFunction);
    KelReadToken(text_, true, token_);
    return token_;
  }

  /* Parses a procedure whose opening brace has been read, up to and including its closing brace. */
  CalcProgram CalcParseProcedure(int depth) {
    require(depth < qel::limits::functionDepth, err::invalidFunction);
    CalcProgram program;
    while (!next().is("}"))
      program.push_back(token_.is("{") ? Token{Token::procedure, 0, 0, CalcParseProcedure(depth + 1)}
                                       : instruction());
    return program;
  }

  Token instruction() const {
    require(token_.type != KelTokenInteger64, err::outOfRange);
    if (token_.type == KelTokenInteger) return {Token::integer, static_cast<int32_t>(token_.integer), 0, {}};
    if (token_.type == KelTokenReal) return {Token::real, 0, BXCheckedFloat(token_.real), {}};
    if (token_.is("true") || token_.is("false")) return {Token::boolean, token_.is("true"), 0, {}};
    return {Token::operation, CalcOperatorIndex(token_), 0, {}};
  }

  BXStmRec& text_;
  KelToken token_;
  size_t tokens_ = 0;
};

void writeProcedure(const CalcProgram& program, BXStmRec& text, int& tokensOnLine) {
  constexpr int tokensPerLine = 15;
  StmWriteChar(text, '{');
  for (const Token& token : program) {
    switch (token.kind) {
      case Token::integer: StmWriteInt32(text, token.value); break;
      case Token::real: StmWriteFloat(text, token.number); break;
      case Token::boolean: StmWriteCString(text, token.value ? "true" : "false"); break;
      case Token::procedure: writeProcedure(token.program, text, tokensOnLine); break;
      case Token::operation: StmWriteCString(text, operatorNames[token.value]); break;
      default: BXRaise(err::internal);
    }
    if (token.kind != Token::procedure) StmWriteSpace(text);
    tokensOnLine = (tokensOnLine + 1) % tokensPerLine;
    if (tokensOnLine == 0) StmWriteChar(text, '\n');
  }
  StmWriteChar(text, '}');
}

/* Makes a spot function. Its inputs are a position in the halftone cell, each from -1 to 1. */
CQELFunction QELFunctionFromCalculatorStream(BXStmRec& text) {
  constexpr qel::Interval cell = {-1, 1};
  return QELNewPCFunction({cell, cell}, {cell}, ProgramReader(text).CalcProgramParse());
}

}  // namespace

CalcProgram KelCalculatorFunctionReadProgram(KelObj stream) {
  const IOStm text = OpenDecodedData(stream);
  text->mostBytes = limits::programText;
  return ProgramReader(*text).CalcProgramParse();
}

void WriteCalculatorProgram(const CalcProgram& program, BXStmRec& text) {
  int tokensOnLine = 0;
  writeProcedure(program, text, tokensOnLine);
}

CQELFunction PDGetNamedFunction(BXAtom name) {
  for (const SpotFunctionText& spot : predefinedSpotFunctions()) {
    if (spot.name != atomText(name)) continue;
    CQELFunction& function = colorState().spotFunctions[name];
    if (!function)
      function = QELFunctionFromCalculatorStream(*BXMemReadStmNew(spot.program.data(), spot.program.size()));
    return function;
  }
  return {};
}

BXAtom SpotFunctionNameOf(const CQELFunction& function) {
  for (const auto& [name, spot] : colorState().spotFunctions)
    if (function && spot == function) return name;
  return BXAtomNull;
}

}  // namespace tovk
