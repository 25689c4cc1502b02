#include "printing/port/functions/plain_programs.h"

#include <algorithm>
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

/* The types on the simulated operand stack, one letter each: n for a number, b for a boolean. */
using Kinds = std::string;

/* Replaces the types `takes` on top of `stack` by `leaves`. Returns false if the stack has others there. */
bool replaceTop(Kinds& stack, std::string_view takes, std::string_view leaves) {
  if (!stack.ends_with(takes)) return false;
  stack.replace(stack.size() - takes.size(), takes.size(), leaves);
  return true;
}

/* `done` is the output program so far. Returns the value of its `back`-th token from the end (1 is the
 * last), or nullopt if that token is not an integer literal. */
std::optional<int32_t> literal(const F::Program& done, size_t back) {
  if (done.size() < back || done[done.size() - back].kind != Token::integer) return std::nullopt;
  return done[done.size() - back].value;
}

/* Simulates `copy`, `index` or `roll` on `stack`. Returns false unless the counts are literals and in
 * range. */
bool followCounted(int32_t operation, const F::Program& done, Kinds& stack) {
  const size_t operands = operation == F::opRoll ? 2 : 1;
  const std::optional<int32_t> count = literal(done, operands), last = literal(done, 1);
  if (!count || !last || stack.size() < operands) return false;
  stack.erase(stack.size() - operands);
  if (*count < 0 || *count >= std::ssize(stack) + (operation != F::opIndex)) return false;
  if (operation == F::opIndex)
    stack += stack[stack.size() - 1 - static_cast<size_t>(*count)];
  else if (operation == F::opCopy)
    stack += stack.substr(stack.size() - static_cast<size_t>(*count));
  else if (*count > 0)
    std::rotate(stack.end() - *count, stack.end() - (*last % *count + *count) % *count, stack.end());
  return true;
}

/* Simulates one operator on `stack`. Returns false if its operands are missing or of the wrong type, or if
 * the operator is one that a plain procedure must not have. */
bool followOperation(int32_t operation, const F::Program& done, Kinds& stack) {
  switch (operation) {
    case F::opAbs:
    case F::opNeg:
    case F::opCeiling:
    case F::opFloor:
    case F::opRound:
    case F::opTruncate:
    case F::opSin:
    case F::opCos:
    case F::opSqrt:
    case F::opCvr: return replaceTop(stack, "n", "n");
    case F::opAdd:
    case F::opSub:
    case F::opMul:
    case F::opDiv:
    case F::opAtan: return replaceTop(stack, "nn", "n");
    case F::opEq:
    case F::opNe:
    case F::opGt:
    case F::opGe:
    case F::opLt:
    case F::opLe: return replaceTop(stack, "nn", "b");
    case F::opAnd:
    case F::opOr:
    case F::opXor: return replaceTop(stack, "bb", "b");
    case F::opNot: return replaceTop(stack, "b", "b");
    case F::opPop: return replaceTop(stack, "n", "");
    case F::opDup: return replaceTop(stack, "n", "nn");
    case F::opExch:
      return replaceTop(stack, "nn", "nn") || replaceTop(stack, "nb", "bn") || replaceTop(stack, "bn", "nb");
    case F::opCopy:
    case F::opIndex:
    case F::opRoll: return followCounted(operation, done, stack);
    default: return false;
  }
}

/* Appends an operator to `done`. `div`, `sqrt` and `atan` get a test of their operands, so that values
 * which PostScript rejects give the result that the library's own function evaluator gives. */
void appendGuarded(F::Program& done, const Token& token) {
  const Token zero = real(0);
  if (token.value == F::opSqrt)
    append(done, {op(F::opDup), zero, op(F::opLt), procedure({op(F::opPop), zero}), op(F::opIf), token});
  else if (token.value == F::opDiv)
    append(done, {op(F::opDup), zero, op(F::opEq), procedure({op(F::opPop), op(F::opPop), zero}),
                  procedure({token}), op(F::opIfelse)});
  else if (token.value == F::opAtan)
    append(done, {integer(2), op(F::opCopy), op(F::opAbs), op(F::opExch), op(F::opAbs), op(F::opAdd), zero,
                  op(F::opEq), procedure({op(F::opPop)}), procedure({token}), op(F::opIfelse)});
  else
    done.push_back(token);
}

/* Whether a literal is so large that a few multiplications by it exceed the range of PostScript reals. */
bool invitesOverflow(const Token& literal) {
  constexpr double largest = 1e6;
  return std::fabs(literal.kind == Token::real ? double{literal.number} : literal.value) > largest;
}

bool follow(const F::Program& program, Kinds& stack, F::Program& done);

/* Simulates `if` or `ifelse`; `branch` starts at its first procedure. Returns false unless both branches
 * leave the same types on the stack. */
bool followBranch(std::span<const Token> branch, Kinds& stack, F::Program& done) {
  if (!replaceTop(stack, "b", "")) return false;
  Kinds otherwise = stack;
  for (size_t i = 0; branch[i].kind == Token::procedure; ++i) {
    F::Program inner;
    if (!follow(branch[i].program, i == 0 ? stack : otherwise, inner)) return false;
    done.push_back(procedure(std::move(inner)));
  }
  return stack == otherwise;
}

bool follow(const F::Program& program, Kinds& stack, F::Program& done) {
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
      if (invitesOverflow(token)) return false;
      stack += token.kind == Token::boolean ? 'b' : 'n';
      done.push_back(token);
    }
  }
  return stack.size() < deepestStack;
}

}  // namespace

std::optional<F::Program> plainProgramOf(const F& function) {
  F::Program program;
  appendClipping(program, function.domain);
  Kinds stack(function.domain.size(), 'n');
  if (!follow(function.program, stack, program) ||
      stack != Kinds(static_cast<size_t>(function.GetDimOut()), 'n'))
    return std::nullopt;
  appendClipping(program, function.range);
  return program;
}

}  // namespace tovk
