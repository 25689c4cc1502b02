#include "printing/port/functions/plain_programs.h"

#include <algorithm>
#include <cmath>
#include <string>

namespace tovk {
namespace {

using F = graphics::PostScriptCalculatorFunction;
using Token = F::Token;

Token op(F::Operation operation) { return {Token::operation, operation}; }
Token integer(int32_t value) { return {Token::integer, value}; }
Token real(float value) { return {Token::real, 0, value}; }
Token procedure(F::Program program) { return {Token::procedure, 0, 0, std::move(program)}; }

void append(F::Program& program, std::initializer_list<Token> tokens) {
  program.insert(program.end(), tokens);
}

/* Appends code that clamps the numbers on top of the operand stack, each to its interval. */
void appendClipping(F::Program& program, const std::vector<graphics::Interval>& intervals) {
  for (auto it = intervals.rbegin(); it != intervals.rend(); ++it) {
    append(program,
           {op(F::opDup), real(it->low), op(F::opLt), procedure({op(F::opPop), real(it->low)}), op(F::opIf)});
    append(program, {op(F::opDup), real(it->high), op(F::opGt), procedure({op(F::opPop), real(it->high)}),
                     op(F::opIf)});
    append(program, {integer(static_cast<int32_t>(intervals.size())), integer(1), op(F::opRoll)});
  }
}

/* What is known of an operand on the simulated stack. */
struct Operand {
  bool isBoolean = false;
  double largest = 0; /* no number here has a greater magnitude */
};
using Stack = std::vector<Operand>;

constexpr Operand boolean = {.isBoolean = true};
Operand number(double largest) { return {.largest = largest}; }

/* Replaces the operands on top of `stack`, whose types are `takes`, by `leaves`. The types are one letter
 * each: n for a number, b for a boolean. Returns false if the stack has others there, or if a number may
 * leave the range of PostScript reals. */
bool replaceTop(Stack& stack, std::string_view takes, std::initializer_list<Operand> leaves) {
  constexpr double largestReal = 1e37;
  const auto hasType = [](const Operand& operand, char type) { return operand.isBoolean == (type == 'b'); };
  if (stack.size() < takes.size() ||
      !std::equal(stack.end() - std::ssize(takes), stack.end(), takes.begin(), hasType))
    return false;
  stack.resize(stack.size() - takes.size());
  stack.insert(stack.end(), leaves);
  return std::ranges::all_of(leaves, [](const Operand& operand) { return operand.largest <= largestReal; });
}

/* `done` is the output program so far. Returns the value of its `back`-th token from the end (1 is the
 * last), or nullopt if that token is not an integer literal. */
std::optional<int32_t> literal(const F::Program& done, size_t back) {
  if (done.size() < back || done[done.size() - back].kind != Token::integer) return std::nullopt;
  return done[done.size() - back].value;
}

/* Simulates `copy`, `index` or `roll` on `stack`. Returns false unless the counts are literals and in
 * range. */
bool followCounted(int32_t operation, const F::Program& done, Stack& stack) {
  const size_t operands = operation == F::opRoll ? 2 : 1;
  const std::optional<int32_t> count = literal(done, operands), last = literal(done, 1);
  if (!count || !last || stack.size() < operands) return false;
  stack.resize(stack.size() - operands);
  if (*count < 0 || *count >= std::ssize(stack) + (operation != F::opIndex)) return false;
  if (operation == F::opIndex)
    stack.push_back(Operand(stack[stack.size() - 1 - static_cast<size_t>(*count)]));
  else if (operation == F::opCopy)
    for (int32_t i = 0; i < *count; ++i)
      stack.push_back(Operand(stack[stack.size() - static_cast<size_t>(*count)]));
  else if (*count > 0)
    std::rotate(stack.end() - *count, stack.end() - (*last % *count + *count) % *count, stack.end());
  return true;
}

double magnitudeOf(const Token& literal) {
  return std::fabs(literal.kind == Token::real ? literal.number : static_cast<double>(literal.value));
}

/* Returns a bound for the quotient that `div` gives after the program `done`. Division by 0 gives 0 (see
 * `appendGuarded`). A divisor that is no literal is taken to be 0 or at least a millionth. */
double largestQuotient(double dividend, const F::Program& done) {
  constexpr double usualDivisor = 1e-6;
  const bool hasLiteral =
      !done.empty() && (done.back().kind == Token::integer || done.back().kind == Token::real);
  const double divisor = hasLiteral ? magnitudeOf(done.back()) : usualDivisor;
  return divisor > 0 ? dividend / divisor : 0;
}

/* Simulates one operator on `stack`. Returns false if its operands are missing or of the wrong type, if its
 * result may be too large, or if the operator is one that a plain procedure must not have. */
bool followOperation(int32_t operation, const F::Program& done, Stack& stack) {
  const auto operand = [&](size_t depth) {
    return depth < stack.size() ? stack[stack.size() - 1 - depth] : Operand();
  };
  const Operand top = operand(0), below = operand(1);
  switch (operation) {
    case F::opAbs:
    case F::opNeg:
    case F::opCeiling:
    case F::opFloor:
    case F::opRound:
    case F::opTruncate:
    case F::opSqrt:
    case F::opCvr: return replaceTop(stack, "n", {number(top.largest + 1)});
    case F::opSin:
    case F::opCos: return replaceTop(stack, "n", {number(1)});
    case F::opAdd:
    case F::opSub: return replaceTop(stack, "nn", {number(below.largest + top.largest)});
    case F::opMul: return replaceTop(stack, "nn", {number(below.largest * top.largest)});
    case F::opDiv: return replaceTop(stack, "nn", {number(largestQuotient(below.largest, done))});
    case F::opAtan: return replaceTop(stack, "nn", {number(360)});
    case F::opEq:
    case F::opNe:
    case F::opGt:
    case F::opGe:
    case F::opLt:
    case F::opLe: return replaceTop(stack, "nn", {boolean});
    case F::opAnd:
    case F::opOr:
    case F::opXor: return replaceTop(stack, "bb", {boolean});
    case F::opNot: return replaceTop(stack, "b", {boolean});
    case F::opPop: return replaceTop(stack, "n", {});
    case F::opDup: return replaceTop(stack, "n", {top, top});
    case F::opExch:
      return replaceTop(stack, "nn", {top, below}) || replaceTop(stack, "nb", {top, below}) ||
             replaceTop(stack, "bn", {top, below});
    case F::opCopy:
    case F::opIndex:
    case F::opRoll: return followCounted(operation, done, stack);
    default: return false;
  }
}

/* Appends an operator to `done`. `div`, `sqrt` and `atan` get a test of their operands, so that values
 * which PostScript rejects give the result that the library's own function evaluator gives. */
void appendGuarded(F::Program& done, const Token& token) {
  constexpr float leastDivisor = 1e-30f; /* a smaller one may give a quotient beyond PostScript's range */
  const Token zero = real(0);
  if (token.value == F::opSqrt)
    append(done, {op(F::opDup), zero, op(F::opLt), procedure({op(F::opPop), zero}), op(F::opIf), token});
  else if (token.value == F::opDiv)
    append(done, {op(F::opDup), op(F::opAbs), real(leastDivisor), op(F::opLt),
                  procedure({op(F::opPop), op(F::opPop), zero}), procedure({token}), op(F::opIfelse)});
  else if (token.value == F::opAtan)
    append(done, {integer(2), op(F::opCopy), op(F::opAbs), op(F::opExch), op(F::opAbs), op(F::opAdd), zero,
                  op(F::opEq), procedure({op(F::opPop)}), procedure({token}), op(F::opIfelse)});
  else
    done.push_back(token);
}

bool follow(const F::Program& program, Stack& stack, F::Program& done);

/* Simulates `if` or `ifelse`; `branch` starts at its first procedure. Returns false unless both branches
 * leave the same types on the stack. */
bool followBranch(std::span<const Token> branch, Stack& stack, F::Program& done) {
  if (!replaceTop(stack, "b", {})) return false;
  Stack otherwise = stack;
  for (size_t i = 0; branch[i].kind == Token::procedure; ++i) {
    F::Program inner;
    if (!follow(branch[i].program, i == 0 ? stack : otherwise, inner)) return false;
    done.push_back(procedure(std::move(inner)));
  }
  if (stack.size() != otherwise.size()) return false;
  for (size_t i = 0; i < stack.size(); ++i) {
    if (stack[i].isBoolean != otherwise[i].isBoolean) return false;
    stack[i].largest = std::max(stack[i].largest, otherwise[i].largest);
  }
  return true;
}

bool follow(const F::Program& program, Stack& stack, F::Program& done) {
  constexpr size_t deepestStack = 100;
  for (size_t i = 0; i < program.size() && stack.size() < deepestStack; ++i) {
    const Token& token = program[i];
    if (token.kind == Token::procedure) {
      if (!followBranch(std::span(program).subspan(i), stack, done)) return false;
      while (program[i].kind == Token::procedure) ++i;
      done.push_back(program[i]);
    } else if (token.kind == Token::operation) {
      if (!followOperation(token.value, done, stack)) return false;
      appendGuarded(done, token);
    } else {
      if (!replaceTop(stack, "", {token.kind == Token::boolean ? boolean : number(magnitudeOf(token))}))
        return false;
      done.push_back(token);
    }
  }
  return stack.size() < deepestStack;
}

}  // namespace

std::optional<F::Program> plainProgramOf(const F& function) {
  F::Program program;
  appendClipping(program, function.domain);
  Stack stack;
  for (const graphics::Interval& input : function.domain)
    stack.push_back(number(std::max(std::fabs(input.low), std::fabs(input.high))));
  const std::string results(static_cast<size_t>(function.GetDimOut()), 'n');
  if (!follow(function.program, stack, program) || stack.size() != results.size() ||
      !replaceTop(stack, results, {}))
    return std::nullopt;
  appendClipping(program, function.range);
  return program;
}

}  // namespace tovk
