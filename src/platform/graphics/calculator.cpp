/* Calculator functions: a program for a small stack machine. Procedures only occur as the branches of `if`
 * and `ifelse`, so the program flattens into instructions with forward jumps, and every run ends. */
#include <algorithm>
#include <climits>
#include <cmath>
#include <numbers>

#include "platform/graphics/function.h"
#include "platform/graphics/limits.h"
#include "support/checked.h"

namespace tovk::graphics {
namespace {

constexpr int stackDepth = 100;

bool sound(const CalculatorFunction::Program& program, int depth, size_t& steps) {
  using Token = CalculatorFunction::Token;
  if (depth > limits::functionDepth) return false;
  for (size_t i = 0; i < program.size(); ++i) {
    const Token& token = program[i];
    if (++steps > limits::calculatorSteps) return false;
    auto procedureAt = [&](size_t k) { return k < program.size() && program[k].kind == Token::procedure; };
    if (token.kind == Token::procedure) {
      /* Only as the last operands of a branch. */
      const size_t branch = procedureAt(i + 1) ? i + 2 : i + 1;
      if (branch >= program.size() || program[branch].kind != Token::operation) return false;
      const bool second = i > 0 && program[i - 1].kind == Token::procedure;
      const int wanted = second || branch == i + 2 ? CalculatorFunction::opIfelse : CalculatorFunction::opIf;
      if (program[branch].value != wanted || !sound(token.program, depth + 1, steps)) return false;
    }
    if (token.kind == Token::operation) {
      if (token.value < 0 || token.value >= CalculatorFunction::operations) return false;
      const size_t operands = token.value == CalculatorFunction::opIf       ? 1
                              : token.value == CalculatorFunction::opIfelse ? 2
                                                                            : 0;
      for (size_t k = 1; k <= operands; ++k)
        if (k > i || !procedureAt(i - k)) return false;
    }
  }
  return true;
}

struct Value {
  double number;
  bool boolean; /* `not` is the one operator that tells true from 1 */
};

/* Operators on too few operands, and pushes on a full stack, do what they can with zeros. */
class Stack {
 public:
  void push(Value v) {
    if (size_ < stackDepth) values_[size_++] = v;
  }
  void push(double number, bool boolean = false) { push(Value{std::isfinite(number) ? number : 0, boolean}); }
  Value pop() { return size_ ? values_[--size_] : Value{}; }
  int32_t popInteger() { return saturate<int32_t>(pop().number); }

  void copy(int count) {
    if (count < 0 || count > size_ || count + size_ > stackDepth) return;
    std::copy(values_ + size_ - count, values_ + size_, values_ + size_);
    size_ += count;
  }
  void index(int i) { push(i >= 0 && i < size_ ? values_[size_ - 1 - i] : Value{}); }
  void roll(int count, int by) {
    if (count <= 0 || count > size_) return;
    by %= count;
    if (by < 0) by += count;
    std::rotate(values_ + size_ - count, values_ + size_ - by, values_ + size_);
  }

 private:
  Value values_[stackDepth];
  int size_ = 0;
};

double degrees(double radians) { return radians * 180 / std::numbers::pi; }
double radians(double degrees) { return std::fmod(degrees, 360) * std::numbers::pi / 180; }

double shifted(int32_t value, int32_t by) {
  if (by <= -32 || by >= 32) return 0;
  const uint32_t bits = static_cast<uint32_t>(value);
  return static_cast<int32_t>(by >= 0 ? bits << by : bits >> -by);
}

void run(int operation, Stack& stack) {
  using F = CalculatorFunction;
  auto unary = [&](auto f) { stack.push(f(stack.pop().number)); };
  auto binary = [&](auto f) {
    const double b = stack.pop().number, a = stack.pop().number;
    stack.push(f(a, b));
  };
  auto compare = [&](auto f) {
    const double b = stack.pop().number, a = stack.pop().number;
    stack.push(f(a, b), true);
  };
  auto bits = [&](auto f) {
    const Value b = stack.pop(), a = stack.pop();
    stack.push(f(saturate<int32_t>(a.number), saturate<int32_t>(b.number)), a.boolean && b.boolean);
  };
  switch (operation) {
    case F::opAbs: return unary([](double a) { return std::fabs(a); });
    case F::opAdd: return binary([](double a, double b) { return a + b; });
    case F::opSub: return binary([](double a, double b) { return a - b; });
    case F::opMul: return binary([](double a, double b) { return a * b; });
    case F::opDiv: {
      const double b = stack.pop().number, a = stack.pop().number;
      return stack.push(b == 0 ? 0 : a / b);
    }
    case F::opIdiv: return bits([](int64_t a, int64_t b) { return static_cast<double>(b ? a / b : 0); });
    case F::opMod: return bits([](int64_t a, int64_t b) { return static_cast<double>(b ? a % b : 0); });
    case F::opNeg: return unary([](double a) { return -a; });
    case F::opCeiling: return unary([](double a) { return std::ceil(a); });
    case F::opFloor: return unary([](double a) { return std::floor(a); });
    case F::opRound: return unary([](double a) { return std::floor(a + 0.5); });
    case F::opTruncate: return unary([](double a) { return std::trunc(a); });
    case F::opSqrt: return unary([](double a) { return std::sqrt(std::max(a, 0.0)); });
    case F::opSin: return unary([](double a) { return std::sin(radians(a)); });
    case F::opCos: return unary([](double a) { return std::cos(radians(a)); });
    case F::opLn: return unary([](double a) { return std::log(a); });
    case F::opLog: return unary([](double a) { return std::log10(a); });
    case F::opAtan: {
      const double b = stack.pop().number, a = stack.pop().number, angle = degrees(std::atan2(a, b));
      return stack.push(angle < 0 ? angle + 360 : angle);
    }
    case F::opExp: {
      const double b = stack.pop().number, a = stack.pop().number;
      return stack.push(std::pow(a, b));
    }
    case F::opCvi: return stack.push(stack.popInteger());
    case F::opCvr: return unary([](double a) { return a; });
    case F::opEq: return compare([](double a, double b) { return a == b; });
    case F::opNe: return compare([](double a, double b) { return a != b; });
    case F::opGt: return compare([](double a, double b) { return a > b; });
    case F::opGe: return compare([](double a, double b) { return a >= b; });
    case F::opLt: return compare([](double a, double b) { return a < b; });
    case F::opLe: return compare([](double a, double b) { return a <= b; });
    case F::opAnd: return bits([](int32_t a, int32_t b) { return a & b; });
    case F::opOr: return bits([](int32_t a, int32_t b) { return a | b; });
    case F::opXor: return bits([](int32_t a, int32_t b) { return a ^ b; });
    case F::opBitshift: return bits([](int32_t a, int32_t b) { return shifted(a, b); });
    case F::opNot: {
      const Value a = stack.pop();
      return stack.push(a.boolean ? a.number == 0 : ~saturate<int32_t>(a.number), a.boolean);
    }
    case F::opPop: stack.pop(); return;
    case F::opDup: return stack.copy(1);
    case F::opExch: return stack.roll(2, 1);
    case F::opCopy: return stack.copy(stack.popInteger());
    case F::opIndex: return stack.index(stack.popInteger());
    case F::opRoll: {
      const int32_t by = stack.popInteger(), count = stack.popInteger();
      return stack.roll(count, by);
    }
  }
}

}  // namespace

TAVRef<CalculatorFunction> CalculatorFunction::make(std::vector<Interval> domain, std::vector<Interval> range,
                                                    Program program) {
  size_t steps = 0;
  if (domain.empty() || domain.size() > mostComponents || range.empty() || range.size() > mostComponents)
    return {};
  if (!sound(program, 0, steps)) return {};
  return TAVMake<CalculatorFunction>(std::move(domain), std::move(range), std::move(program));
}

CalculatorFunction::CalculatorFunction(std::vector<Interval> domain, std::vector<Interval> range,
                                       Program given)
    : Function(calculator, std::move(domain), range, static_cast<int>(range.size())),
      program(std::move(given)) {
  flatten(program);
}

void CalculatorFunction::flatten(const Program& part) {
  for (size_t i = 0; i < part.size(); ++i) {
    const Token& token = part[i];
    switch (token.kind) {
      case Token::integer: code_.push_back({push, static_cast<double>(token.value), 0}); break;
      case Token::real: code_.push_back({push, token.number, 0}); break;
      case Token::boolean: code_.push_back({pushBoolean, token.value ? 1.0 : 0.0, 0}); break;
      case Token::procedure: {
        const size_t unless = code_.size();
        code_.push_back({jumpUnless, 0, 0});
        flatten(token.program);
        if (part[i + 1].kind == Token::procedure) {
          const size_t over = code_.size();
          code_.push_back({jump, 0, 0});
          code_[unless].target = static_cast<int32_t>(code_.size());
          flatten(part[i + 1].program);
          code_[over].target = static_cast<int32_t>(code_.size());
          i += 2;
        } else {
          code_[unless].target = static_cast<int32_t>(code_.size());
          i += 1;
        }
        break;
      }
      case Token::operation: code_.push_back({token.value, 0, 0}); break;
    }
  }
}

void CalculatorFunction::evaluate(const float* in, float* out) const {
  Stack stack;
  for (int i = 0; i < inputs(); ++i) stack.push(in[i]);
  for (size_t at = 0; at < code_.size(); ++at) {
    const Instruction& instruction = code_[at];
    if (instruction.code == push)
      stack.push(instruction.number);
    else if (instruction.code == pushBoolean)
      stack.push(instruction.number, true);
    else if (instruction.code == jump)
      at = instruction.target - 1;
    else if (instruction.code == jumpUnless)
      at = stack.pop().number == 0 ? instruction.target - 1 : at;
    else
      run(instruction.code, stack);
  }
  for (int i = outputs(); i-- > 0;) out[i] = static_cast<float>(stack.pop().number);
}

bool CalculatorFunction::sameParts(const Function& other) const {
  return program == static_cast<const CalculatorFunction&>(other).program;
}

}  // namespace tovk::graphics
