/* Calculator (type 4) functions, run on a small stack machine. Procedures only occur as the branches of
 * `if` and `ifelse`. A program therefore compiles to instructions with forward jumps, and every run ends.
 *
 * The machine evaluates a batch of input points at once, so that each instruction is decoded once per
 * batch. Each stack entry holds one value per point. When the points disagree about a branch or a stack
 * index, the batch ends before the first point that differs from point 0. The dropped points start again
 * in the next batch. */
#include <algorithm>
#include <climits>
#include <cmath>
#include <functional>
#include <numbers>
#include <numeric>

#include "platform/graphics/function.h"
#include "platform/graphics/limits.h"
#include "support/vectorized.h"

namespace tovk::graphics {
namespace {

constexpr int stackDepth = 100;
constexpr int largestBatch = 64;

bool isWellFormed(const PostScriptCalculatorFunction::Program& program, int depth, size_t& steps) {
  using Token = PostScriptCalculatorFunction::Token;
  if (depth > limits::functionDepth) return false;
  for (size_t i = 0; i < program.size(); ++i) {
    const Token& token = program[i];
    if (++steps > limits::calculatorSteps) return false;
    auto procedureAt = [&](size_t k) { return k < program.size() && program[k].kind == Token::procedure; };
    if (token.kind == Token::procedure) {
      /* A procedure is allowed only as an operand of the `if` or `ifelse` that directly follows. */
      const size_t branch = procedureAt(i + 1) ? i + 2 : i + 1;
      if (branch >= program.size() || program[branch].kind != Token::operation) return false;
      const bool second = i > 0 && program[i - 1].kind == Token::procedure;
      const int wanted = second || branch == i + 2 ? PostScriptCalculatorFunction::opIfelse
                                                   : PostScriptCalculatorFunction::opIf;
      if (program[branch].value != wanted || !isWellFormed(token.program, depth + 1, steps)) return false;
    }
    if (token.kind == Token::operation) {
      if (token.value < 0 || token.value >= PostScriptCalculatorFunction::operations) return false;
      const size_t operands = token.value == PostScriptCalculatorFunction::opIf       ? 1
                              : token.value == PostScriptCalculatorFunction::opIfelse ? 2
                                                                                      : 0;
      for (size_t k = 1; k <= operands; ++k)
        if (k > i || !procedureAt(i - k)) return false;
    }
  }
  return true;
}

/* Rounds fractions to single precision, so that 100 times 0.01 is 1; whole numbers stay exact. Maps infinity
 * and NaN to 0, so that a PostScript error such as a division by zero yields 0. */
inline double finiteValue(double value) {
  if (std::trunc(value) != value) value = static_cast<float>(value);
  return std::fabs(value) <= std::numeric_limits<double>::max() ? value : 0;
}

/* Truncates toward zero and clamps to 32 bits. Values on the stack are never NaN. */
inline double wholeNumberOf(double value) {
  value = value > INT32_MIN ? value : INT32_MIN;
  return std::trunc(value < INT32_MAX ? value : INT32_MAX) + 0.0; /* adding 0 turns -0 into 0 */
}
inline int32_t integerOf(double value) { return static_cast<int32_t>(wholeNumberOf(value)); }

/* One stack entry, for all points of the batch. */
struct Column {
  double values[largestBatch];
  bool isBoolean; /* needed only by `not`, the one operator that distinguishes true from 1 */
};

/* The operand stack. Popping an empty stack yields 0, and a push on a full stack is dropped. */
class Stack {
 public:
  Stack() { std::iota(std::begin(order_), std::end(order_), uint8_t{0}); }

  void start(int points) {
    points_ = points;
    size_ = 0;
  }
  int points() const { return points_; }

  /* Returns the new top entry, whose values the caller must set. */
  Column& push(bool isBoolean = false) {
    Column& column = at(size_);
    column.isBoolean = isBoolean;
    if (size_ < stackDepth) ++size_;
    return column;
  }
  void pushConstant(double value, bool isBoolean = false) {
    std::fill_n(push(isBoolean).values, points_, value);
  }
  /* The result is valid until the next push. */
  const Column& pop() {
    static constexpr Column zeros = {};
    return size_ > 0 ? at(--size_) : zeros;
  }
  /* Pops a branch condition or stack index, which must be the same for the whole batch. The batch is cut
   * off at the first point whose value differs from that of point 0. */
  double popUniform() {
    const double* values = pop().values;
    const auto differs = [first = values[0]](double value) { return value != first; };
    /* Counting is much faster than searching, and usually finds nothing. */
    if (std::count_if(values, values + points_, differs) > 0)
      points_ = static_cast<int>(std::find_if(values + 1, values + points_, differs) - values);
    return values[0];
  }
  int32_t popInteger() { return integerOf(popUniform()); }

  void index(int depth) {
    if (depth < 0 || depth >= size_) return pushConstant(0);
    const Column& source = at(size_ - 1 - depth);
    std::copy_n(source.values, points_, push(source.isBoolean).values);
  }
  void copy(int count) {
    if (count > size_ || count + size_ > stackDepth) return;
    for (int i = 0; i < count; ++i) index(count - 1);
  }
  void roll(int count, int by) {
    if (count <= 0 || count > size_) return;
    by %= count;
    if (by < 0) by += count;
    std::rotate(order_ + size_ - count, order_ + size_ - by, order_ + size_);
  }

  template <class Operator>
  void unary(Operator apply, bool givesBoolean = false) {
    const double* operand = pop().values;
    double* result = push(givesBoolean).values;
    for (int i = 0, count = points_; i < count; ++i) result[i] = finiteValue(apply(operand[i]));
  }
  template <class Operator>
  void binary(Operator apply, bool givesBoolean = false) {
    const double* right = pop().values;
    const double* left = pop().values;
    double* result = push(givesBoolean).values;
    for (int i = 0, count = points_; i < count; ++i) result[i] = finiteValue(apply(left[i], right[i]));
  }
  /* Applies a binary integer operator. The result is a boolean if both operands are. */
  template <class Operator>
  void onIntegers(Operator apply) {
    const auto onNumbers = [&](double a, double b) {
      return static_cast<double>(apply(integerOf(a), integerOf(b)));
    };
    binary(onNumbers, isBoolean(0) && isBoolean(1));
  }
  bool isBoolean(int depth) { return depth < size_ && at(size_ - 1 - depth).isBoolean; }

 private:
  Column& at(int position) { return columns_[order_[position]]; }

  Column columns_[stackDepth + 1]; /* the extra column receives pushes onto a full stack */
  uint8_t order_[stackDepth + 1];  /* the column of each stack position, so that a roll moves no values */
  int size_ = 0;
  int points_ = 0;
};

double degrees(double radians) { return radians * 180 / std::numbers::pi; }
double radians(double degrees) { return std::fmod(degrees, 360) * std::numbers::pi / 180; }

/* Division in doubles is exact for 32-bit integers, and much faster than integer division for a whole batch.
 * Division by zero gives a result that is not finite. */
constexpr auto quotientOf = [](double a, double b) {
  return std::trunc(wholeNumberOf(a) / wholeNumberOf(b)) + 0.0;
};
constexpr auto remainderOf = [](double a, double b) {
  return wholeNumberOf(a) - quotientOf(a, b) * wholeNumberOf(b);
};

int32_t shifted(int32_t value, int32_t by) {
  if (by <= -32 || by >= 32) return 0;
  const uint32_t bits = static_cast<uint32_t>(value);
  return static_cast<int32_t>(by >= 0 ? bits << by : bits >> -by);
}

double angleOf(double y, double x) {
  const double angle = degrees(std::atan2(y, x));
  return angle < 0 ? angle + 360 : angle;
}

void execute(int operation, Stack& stack) {
  using F = PostScriptCalculatorFunction;
  switch (operation) {
    case F::opAbs: return stack.unary([](double a) { return std::fabs(a); });
    case F::opAdd: return stack.binary(std::plus());
    case F::opSub: return stack.binary(std::minus());
    case F::opMul: return stack.binary(std::multiplies());
    case F::opDiv: return stack.binary(std::divides());
    case F::opIdiv: return stack.binary(quotientOf);
    case F::opMod: return stack.binary(remainderOf);
    case F::opNeg: return stack.unary(std::negate());
    case F::opCeiling: return stack.unary([](double a) { return std::ceil(a); });
    case F::opFloor: return stack.unary([](double a) { return std::floor(a); });
    case F::opRound: return stack.unary([](double a) { return std::floor(a + 0.5); });
    case F::opTruncate: return stack.unary([](double a) { return std::trunc(a); });
    case F::opSqrt: return stack.unary([](double a) { return std::sqrt(std::max(a, 0.0)); });
    case F::opSin: return stack.unary([](double a) { return std::sin(radians(a)); });
    case F::opCos: return stack.unary([](double a) { return std::cos(radians(a)); });
    case F::opLn: return stack.unary([](double a) { return std::log(a); });
    case F::opLog: return stack.unary([](double a) { return std::log10(a); });
    case F::opAtan: return stack.binary(angleOf);
    case F::opExp: return stack.binary([](double a, double b) { return std::pow(a, b); });
    case F::opCvi: return stack.unary([](double a) { return wholeNumberOf(a); });
    case F::opCvr: return stack.unary([](double a) { return a; });
    case F::opEq: return stack.binary(std::equal_to(), true);
    case F::opNe: return stack.binary(std::not_equal_to(), true);
    case F::opGt: return stack.binary(std::greater(), true);
    case F::opGe: return stack.binary(std::greater_equal(), true);
    case F::opLt: return stack.binary(std::less(), true);
    case F::opLe: return stack.binary(std::less_equal(), true);
    case F::opAnd: return stack.onIntegers(std::bit_and());
    case F::opOr: return stack.onIntegers(std::bit_or());
    case F::opXor: return stack.onIntegers(std::bit_xor());
    case F::opBitshift: return stack.onIntegers(shifted);
    case F::opNot:
      if (stack.isBoolean(0)) return stack.unary([](double a) { return a == 0; }, true);
      return stack.unary([](double a) { return ~integerOf(a); });
    case F::opPop: stack.pop(); return;
    case F::opDup: return stack.copy(1);
    case F::opExch: return stack.roll(2, 1);
    case F::opCopy: return stack.copy(stack.popInteger());
    case F::opIndex: return stack.index(stack.popInteger());
    case F::opRoll: {
      const int32_t by = stack.popInteger();
      return stack.roll(stack.popInteger(), by);
    }
  }
}

using Instruction = PostScriptCalculatorFunction::Instruction;

[[gnu::flatten]] TOVK_VECTORIZED void run(std::span<const Instruction> code, Stack& stack) {
  for (size_t at = 0; at < code.size();) {
    const Instruction& instruction = code[at++];
    if (instruction.code < PostScriptCalculatorFunction::operations)
      execute(instruction.code, stack);
    else if (instruction.code == Instruction::push || instruction.code == Instruction::pushBoolean)
      stack.pushConstant(instruction.number, instruction.code == Instruction::pushBoolean);
    else if (instruction.code == Instruction::jump || stack.popUniform() == 0)
      at = instruction.target;
  }
}

/* Whether a small change of the operands can make the result jump. */
bool canJump(int operation) {
  using F = PostScriptCalculatorFunction;
  constexpr int continuous[] = {F::opAbs, F::opAdd,  F::opSub,  F::opMul,  F::opDiv,  F::opNeg, F::opSqrt,
                                F::opSin, F::opCos,  F::opLn,   F::opLog,  F::opExp,  F::opCvr, F::opPop,
                                F::opDup, F::opExch, F::opCopy, F::opRoll, F::opIndex};
  return std::ranges::count(continuous, operation) == 0;
}

/* How many ordinary operations take the same time. */
int stepsOf(int operation) {
  using F = PostScriptCalculatorFunction;
  constexpr int slow[] = {F::opSin, F::opCos, F::opAtan, F::opLn, F::opLog, F::opExp};
  return std::ranges::count(slow, operation) == 0 ? 1 : 8;
}

}  // namespace

TAVRef<PostScriptCalculatorFunction> PostScriptCalculatorFunction::make(std::vector<Interval> domain,
                                                                        std::vector<Interval> range,
                                                                        Program program) {
  size_t steps = 0;
  if (domain.empty() || domain.size() > mostComponents || range.empty() || range.size() > mostComponents)
    return {};
  if (!isWellFormed(program, 0, steps)) return {};
  return TAVMake<PostScriptCalculatorFunction>(std::move(domain), std::move(range), std::move(program));
}

PostScriptCalculatorFunction::PostScriptCalculatorFunction(std::vector<Interval> domain,
                                                           std::vector<Interval> range, Program given)
    : Function(calculator, std::move(domain), range, static_cast<int>(range.size())),
      program(std::move(given)) {
  cost_ = std::max(flatten(program), 1);
  size_ = code_.size();
}

int PostScriptCalculatorFunction::flatten(const Program& part) {
  int steps = 0;
  for (size_t i = 0; i < part.size(); ++i, ++steps) {
    const Token& token = part[i];
    switch (token.kind) {
      case Token::integer: code_.push_back({Instruction::push, static_cast<double>(token.value)}); break;
      case Token::real: code_.push_back({Instruction::push, finiteValue(token.number)}); break;
      case Token::boolean: code_.push_back({Instruction::pushBoolean, token.value ? 1.0 : 0.0}); break;
      case Token::procedure: {
        const bool hasElse = part[i + 1].kind == Token::procedure;
        steps += flattenBranches(token.program, hasElse ? &part[i + 1].program : nullptr);
        i += hasElse ? 2 : 1;
        break;
      }
      case Token::operation:
        code_.push_back({token.value});
        steps += stepsOf(token.value) - 1;
        isContinuous_ = isContinuous_ && !canJump(token.value);
        break;
    }
  }
  return steps;
}

int PostScriptCalculatorFunction::flattenBranches(const Program& whenTrue, const Program* whenFalse) {
  const size_t test = code_.size();
  code_.push_back({Instruction::jumpUnless});
  const int trueSteps = flatten(whenTrue);
  const size_t skipElse = code_.size();
  if (whenFalse) code_.push_back({Instruction::jump});
  code_[test].target = code_.size();
  if (!whenFalse) return trueSteps;
  const int falseSteps = flatten(*whenFalse);
  code_[skipElse].target = code_.size();
  return std::max(trueSteps, falseSteps);
}

void PostScriptCalculatorFunction::evaluate(const float* in, float* out, int count) const {
  const int inputCount = GetDimIn(), outputCount = GetDimOut();
  Stack stack;
  for (int batch = largestBatch; count > 0;) {
    stack.start(std::min({batch, count, largestBatch}));
    for (int k = 0; k < inputCount; ++k) {
      double* values = stack.push().values;
      for (int i = 0, points = stack.points(); i < points; ++i) values[i] = in[i * inputCount + k];
    }
    run(code_, stack);
    const int done = stack.points();
    for (int k = outputCount - 1; k >= 0; --k) {
      const double* values = stack.pop().values;
      for (int i = 0; i < done; ++i) out[i * outputCount + k] = static_cast<float>(values[i]);
    }
    in += done * inputCount;
    out += done * outputCount;
    count -= done;
    batch = 2 * done; /* small after a batch was cut short, so little work is discarded */
  }
}

bool PostScriptCalculatorFunction::sameParts(const Function& other) const {
  return program == static_cast<const PostScriptCalculatorFunction&>(other).program;
}

}  // namespace tovk::graphics
