/* PDF functions, as used by tint transforms, shadings, transfer functions and spot functions.
 *
 * Each type keeps the parameters that it was made from, for printing. Inputs are clipped to the domain and
 * outputs to the range. */
#pragma once

#include <array>
#include <span>
#include <string>
#include <variant>
#include <vector>

#include "platform/tav/object.h"
#include "platform/tav/shared_buffer.h"

namespace tovk::graphics {

/* Most components of a color, and most inputs or outputs of a function. */
inline constexpr int mostComponents = 32;

struct Interval {
  float low = 0, high = 1;
  /* Maps `value` linearly so that `low` gives 0 and `high` gives 1. */
  float partOf(float value) const { return (value - low) / (high - low); }
  /* The value that a sample from 0 to 255 stands for. */
  float atByte(int sample) const { return low + static_cast<float>(sample) / 255.0f * (high - low); }
  friend bool operator==(const Interval&, const Interval&) = default;
};

class Function : public TAVObject {
 public:
  enum Type { sampled, exponential, stitching, calculator };

  int GetDimIn() const { return static_cast<int>(domain.size()); }
  int GetDimOut() const { return outputs_; }
  /* Evaluates `count` points. `in` and `out` hold the numbers of one point after the other. */
  void ApplyFunction(const float* in, float* out, int count = 1) const;
  friend bool FunctionEqual(const TAVRef<Function>& a, const TAVRef<Function>& b);

  /* The approximate worst-case steps to evaluate one point: 1 unless a calculator program is involved. */
  int cost() const { return cost_; }
  /* The number of samples and instructions in the function. A subfunction that is used twice counts twice. */
  size_t size() const { return size_; }

  const Type type;
  const std::vector<Interval> domain;
  const std::vector<Interval> range; /* empty when none was given */

 protected:
  Function(Type type, std::vector<Interval> domain, std::vector<Interval> range, int outputs)
      : type(type), domain(std::move(domain)), range(std::move(range)), outputs_(outputs) {}

  int cost_ = 1;
  size_t size_ = 1;

 private:
  /* Called by ApplyFunction, for at most 64 points whose inputs are already clipped to the domain. */
  virtual void evaluate(const float* in, float* out, int count) const = 0;
  virtual bool sameParts(const Function& other) const = 0;
  const int outputs_;
};

using FunctionRef = TAVRef<Function>;
using FunctionList = std::vector<FunctionRef>;

/* Compares by value. Two null functions are equal. */
bool FunctionEqual(const FunctionRef& a, const FunctionRef& b);

/* Packed samples without padding, the first input varying fastest. */
struct Samples {
  CTAVSharedBuff data;
  int bits = 8;
};

class SampledFunction : public Function {
 public:
  struct Parts {
    int order = 1;
    std::vector<Interval> encode, decode; /* empty: the defaults of the PDF standard */
    std::vector<int> sizes;
    Samples samples;
  };
  /* Returns null when there are too few samples, or the parts do not fit each other. */
  static TAVRef<SampledFunction> make(std::vector<Interval> domain, std::vector<Interval> range, Parts parts);
  const Parts parts;

  SampledFunction(std::vector<Interval> domain, std::vector<Interval> range, Parts parts);

 private:
  void evaluate(const float* in, float* out, int count) const override;
  bool sameParts(const Function& other) const override;
  std::vector<float> table_; /* decoded samples */
};

class InterpolationFunction : public Function {
 public:
  struct Parts {
    std::vector<float> c0, c1;
    float exponent = 1;
    friend bool operator==(const Parts&, const Parts&) = default;
  };
  static TAVRef<InterpolationFunction> make(Interval domain, std::vector<Interval> range, Parts parts);
  const Parts parts;

  InterpolationFunction(Interval domain, std::vector<Interval> range, Parts parts);

 private:
  void evaluate(const float* in, float* out, int count) const override;
  bool sameParts(const Function& other) const override;
};

class StitchingFunction : public Function {
 public:
  struct Parts {
    FunctionList functions;
    std::vector<float> bounds;
    std::vector<Interval> encode;
  };
  static TAVRef<StitchingFunction> make(Interval domain, std::vector<Interval> range, Parts parts);
  const Parts parts;

  StitchingFunction(Interval domain, std::vector<Interval> range, Parts parts);
  int depth() const { return depth_; }

 private:
  void evaluate(const float* in, float* out, int count) const override;
  bool sameParts(const Function& other) const override;
  int depth_ = 1; /* nesting depth of stitching functions */
};

class PostScriptCalculatorFunction : public Function {
 public:
  struct Token;
  using Program = std::vector<Token>;
  struct Token {
    enum Kind { integer, real, boolean, procedure, operation };
    Kind kind = integer;
    int32_t value = 0; /* an integer, a boolean as 0 or 1, or an Operation */
    float number = 0;  /* the value of a real */
    Program program;   /* the body of a procedure */
    friend bool operator==(const Token& a, const Token& b) {
      return a.kind == b.kind && a.value == b.value && a.number == b.number && a.program == b.program;
    }
  };
  enum Operation {
    opAbs,
    opAdd,
    opAnd,
    opAtan,
    opBitshift,
    opCeiling,
    opCopy,
    opCos,
    opCvi,
    opCvr,
    opDiv,
    opDup,
    opEq,
    opExch,
    opExp,
    opFloor,
    opGe,
    opGt,
    opIdiv,
    opIf,
    opIfelse,
    opIndex,
    opLe,
    opLt,
    opLn,
    opLog,
    opMod,
    opMul,
    opNe,
    opNeg,
    opNot,
    opOr,
    opPop,
    opRoll,
    opRound,
    opSin,
    opSqrt,
    opSub,
    opTruncate,
    opXor,
    operations
  };
  static TAVRef<PostScriptCalculatorFunction> make(std::vector<Interval> domain, std::vector<Interval> range,
                                                   Program program);
  const Program program;

  PostScriptCalculatorFunction(std::vector<Interval> domain, std::vector<Interval> range, Program program);
  /* False when the program compares or rounds, so that its results may jump between neighboring points. */
  bool isContinuous() const { return isContinuous_; }

  /* A step of the flattened program, in which procedures have become jumps. */
  struct Instruction {
    static constexpr int32_t push = operations, pushBoolean = push + 1, jump = push + 2,
                             jumpUnless = push + 3;
    int32_t code;      /* an Operation, or one of the codes above */
    double number = 0; /* the constant to push */
    size_t target = 0; /* where a jump goes, as an index into `code_` */
  };

 private:
  /* Both append instructions to `code_`, and return the number of steps on the longest path through them.
   * `whenFalse` may be null. */
  int flatten(const Program& program);
  int flattenBranches(const Program& whenTrue, const Program* whenFalse);

  void evaluate(const float* in, float* out, int count) const override;
  bool sameParts(const Function& other) const override;
  std::vector<Instruction> code_;
  bool isContinuous_ = true;
};

/* Evaluates each function at one point, and writes the results one after the other. Returns their number. */
int applyAll(const FunctionList& functions, const float* in, float* out);

}  // namespace tovk::graphics
