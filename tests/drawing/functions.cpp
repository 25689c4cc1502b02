/*
 * Checks the four kinds of functions: sampled tables, interpolation between two colors, stitching
 * of several functions, and calculator programs. Each test builds a function from its parts, and
 * where that has to succeed runs it through apply and compares the outputs with values worked out
 * by hand. Parts that do not fit together must make the factory return null, so a function that
 * exists can be run. Programs are written as text and turned into tokens by a small reader in this
 * test.
 */
#include <gtest/gtest.h>

#include <limits>

#include "platform/graphics/function.h"

using namespace tovk;
using namespace tovk::graphics;

namespace {

// The function reads as many inputs as it was made for, so the caller has to pass at least that
// many.
std::vector<float> apply(const FunctionRef& function, std::vector<float> in) {
  std::vector<float> out(function->GetDimOut());
  function->ApplyFunction(in.data(), out.data());
  return out;
}

Samples samples(std::vector<uint8_t> bytes, int bits) {
  Samples made{CTAVSharedBuff(bytes.size()), bits};
  std::copy(bytes.begin(), bytes.end(), made.data.data());
  return made;
}

TEST(Functions, InterpolateSamples) {
  SampledFunction::Parts parts;
  parts.sizes = {2, 2};
  parts.samples = samples({0x05, 0xAF}, 4); /* 0 5 / 10 15 */
  const FunctionRef plane = SampledFunction::make({{0, 1}, {0, 1}}, {{0, 15}}, parts);
  ASSERT_TRUE(plane);
  // The first input moves fastest through the samples, so 0.5, 0 lies between 0 and 5, and the
  // middle is the mean of all four, 30 / 4 = 7.5. Inputs are clamped to their domain, so 9, 9
  // reads the last sample, and NaN counts as the low end.
  EXPECT_FLOAT_EQ(apply(plane, {0.5f, 0})[0], 2.5f);
  EXPECT_FLOAT_EQ(apply(plane, {0.5f, 0.5f})[0], 7.5f);
  EXPECT_FLOAT_EQ(apply(plane, {9, 9})[0], 15);
  EXPECT_FLOAT_EQ(apply(plane, {-9, std::numeric_limits<float>::quiet_NaN()})[0], 0);

  parts.encode = {{1, 0}, {0, 1}}; /* the first input backwards */
  EXPECT_FLOAT_EQ(apply(SampledFunction::make({{0, 1}, {0, 1}}, {{0, 15}}, parts), {0, 0})[0], 5);
}

/* As many inputs as a color can have, none of them with more than two samples. */
TEST(Functions, TakeManyInputs) {
  SampledFunction::Parts parts;
  // Inputs with a single sample do not multiply the table, so it has 2 to the power of 6, 64
  // entries. Going through the corners of all 30 inputs would take 2 to the power of 30 steps.
  parts.sizes.assign(30, 1);
  for (int i = 0; i < 6; ++i) parts.sizes[i] = 2;
  std::vector<uint8_t> bytes(64);
  for (int i = 0; i < 64; ++i)
    bytes[i] = static_cast<uint8_t>(__builtin_popcount(i) * 40); /* 40 for each input */
  parts.samples = samples(bytes, 8);
  const FunctionRef sum = SampledFunction::make(std::vector<Interval>(30), {{0, 255}}, parts);
  ASSERT_TRUE(sum);
  std::vector<float> in(30, 0.7f);
  in[0] = 0.25f;
  in[1] = 0.5f;
  in[2] = in[3] = in[4] = in[5] = 0;
  // 0.25 * 40 + 0.5 * 40 = 30; the 0.7 of the 24 inputs with one sample changes nothing.
  EXPECT_NEAR(apply(sum, in)[0], 30, 0.01);

  for (int i = 1; i < 64; ++i) bytes[i] = 240; /* each ink alone is as dark as all together */
  parts.samples = samples(bytes, 8);
  // Two inputs at one half give four corners of weight 0.25. Just the corner with neither ink is
  // 0, so the result is 0.75 * 240 = 180.
  in[0] = in[5] = 0.5f;
  in[1] = 0;
  const FunctionRef any = SampledFunction::make(std::vector<Interval>(30), {{0, 255}}, parts);
  EXPECT_NEAR(apply(any, in)[0], 180, 0.01);
}

TEST(Functions, StitchAndGrow) {
  const FunctionRef up = InterpolationFunction::make({0, 1}, {}, {{0, 1}, {1, 0}, 2});
  // With exponent 2, 0.5 becomes 0.25, which is how far each output has gone from its start to its
  // end.
  EXPECT_EQ(apply(up, {0.5f}), (std::vector<float>{0.25f, 0.75f}));
  // The second piece is encoded backwards, so the curve rises to 1 at 0.5 and falls to 0 at 1. An
  // input of 0.25 is stretched to 0.5 for the first piece, which squares it to 0.25.
  StitchingFunction::Parts parts{{up, up}, {0.5f}, {{0, 1}, {1, 0}}};
  const FunctionRef both = StitchingFunction::make({0, 1}, {}, parts);
  EXPECT_EQ(apply(both, {0.25f})[0], 0.25f);
  EXPECT_EQ(apply(both, {0.5f})[0], 1);
  EXPECT_EQ(apply(both, {1})[0], 0);
  EXPECT_TRUE(FunctionEqual(both, StitchingFunction::make({0, 1}, {}, parts)));
  EXPECT_FALSE(FunctionEqual(both, up));
}

using Token = PostScriptCalculatorFunction::Token;
using Program = PostScriptCalculatorFunction::Program;

/* A program as text, with the names of the operators in the order of their numbers. */
Program program(const std::string& text, size_t& at) {
  static const std::vector<std::string> names = {
      "abs",    "add",   "and", "atan", "bitshift", "ceiling", "copy", "cos", "cvi",      "cvr",
      "div",    "dup",   "eq",  "exch", "exp",      "floor",   "ge",   "gt",  "idiv",     "if",
      "ifelse", "index", "le",  "lt",   "ln",       "log",     "mod",  "mul", "ne",       "neg",
      "not",    "or",    "pop", "roll", "round",    "sin",     "sqrt", "sub", "truncate", "xor"};
  Program made;
  while (at < text.size()) {
    // Words are parted by exactly one space; two in a row would give an empty word, on which
    // std::stoi throws.
    const size_t end = std::min(text.find(' ', at), text.size());
    const std::string word = text.substr(at, end - at);
    at = end + 1;
    if (word == "}") break;
    Token token;
    if (const auto name = std::find(names.begin(), names.end(), word); name != names.end()) {
      token.kind = Token::operation;
      token.value = static_cast<int32_t>(name - names.begin());
    } else if (word == "{") {
      token.kind = Token::procedure;
      // The inner call moves the shared position past its closing brace, so this loop continues
      // right after the procedure.
      token.program = program(text, at);
    } else if (word == "true" || word == "false") {
      token.kind = Token::boolean;
      token.value = word == "true";
    } else if (word.find('.') != word.npos) {
      token.kind = Token::real;
      token.number = std::stof(word);
    } else
      token.value = std::stoi(word);
    made.push_back(token);
  }
  return made;
}

TEST(Functions, Calculate) {
  // The inputs are on the stack before the program starts, and the result is taken from its top;
  // what lies below is ignored, as in the case that leaves 5, 20, 30, 10. Inputs are real numbers,
  // so cvi comes before operators that need integers. Dividing by zero and popping an empty stack
  // have to end in 0. In the last case 0.01 is slightly too small as a float, and times 100 it
  // equals 1 only when the product is rounded to single precision.
  const struct {
    const char* text;
    std::vector<float> in;
    float out;
  } cases[] = {
      {"2 mul", {3}, 6},
      {"sub abs", {3, 7}, 4},
      {"dup 0.5 gt { pop 1 } { pop 0 } ifelse", {0.7f}, 1},
      {"dup 0.5 gt { pop 1 } { pop 0 } ifelse", {0.2f}, 0},
      {"0 lt { 1 } if 9", {5}, 9},
      {"cvi 7 exch idiv", {2}, 3},
      {"cvi 7 exch mod", {4}, 3},
      {"10 20 30 3 1 roll pop add add", {5}, 45}, /* 30 10 20, less the last */
      {"10 20 30 3 -1 roll", {5}, 10},
      {"10 20 2 index", {5}, 5},
      {"4 exch atan", {4}, 45},
      {"90 mul sin", {1}, 1},
      {"cvi 3 bitshift", {2}, 16},
      {"pop true not { 1 } { 2 } ifelse", {0}, 2},
      {"pop 5 not", {0}, -6},
      {"pop 12 10 and 1 or", {0}, 9},
      {"0 div", {3}, 0},
      {"pop pop pop", {3}, 0},
      {"2.5 exch pop round", {0}, 3},
      {"ln", {1}, 0},
      {"0.01 mul 1 eq { 5 } { 6 } ifelse", {100}, 5},
  };
  for (const auto& c : cases) {
    size_t at = 0;
    const FunctionRef function = PostScriptCalculatorFunction::make(
        std::vector<Interval>(c.in.size(), {-100, 100}), {{-100, 100}}, program(c.text, at));
    ASSERT_TRUE(function) << c.text;
    EXPECT_NEAR(apply(function, c.in)[0], c.out, 1e-4) << c.text;
  }
}

TEST(Functions, RefuseWhatDoesNotFit) {
  SampledFunction::Parts few;
  few.sizes = {100};
  few.samples = samples({1, 2, 3}, 8);
  EXPECT_FALSE(SampledFunction::make({{0, 1}}, {{0, 1}}, few));
  // The product of these sizes is near 2 to the power of 93, so the count must not wrap around in
  // 64 bits and seem to fit.
  few.sizes = {INT32_MAX, INT32_MAX, INT32_MAX};
  EXPECT_FALSE(SampledFunction::make({{0, 1}, {0, 1}, {0, 1}}, {{0, 1}}, few));
  EXPECT_FALSE(InterpolationFunction::make({0, 1}, {}, {{0, 1}, {1}, 1}));
  EXPECT_FALSE(StitchingFunction::make({0, 1}, {}, {{}, {}, {}}));
  // A procedure may stand only right before if, which takes one, or ifelse, which takes two; none
  // may be left over or absent.
  for (const char* text : {"{ 1 }", "{ 1 } { 2 } if", "{ 1 } ifelse", "if", "{ 1 } { 2 } { 3 } ifelse"}) {
    size_t at = 0;
    EXPECT_FALSE(PostScriptCalculatorFunction::make({{0, 1}}, {{0, 1}}, program(text, at))) << text;
  }
  Program deep;
  // Wraps the program in one more procedure followed by if each time. Each level is well formed,
  // so the depth of 1000 is the reason to refuse it.
  for (int i = 0; i < 1000; ++i) {
    Program outer(2);
    outer[0].kind = Token::procedure;
    outer[0].program = std::move(deep);
    outer[1].kind = Token::operation;
    outer[1].value = PostScriptCalculatorFunction::opIf;
    deep = std::move(outer);
  }
  EXPECT_FALSE(PostScriptCalculatorFunction::make({{0, 1}}, {{0, 1}}, deep));
}

}  // namespace
