/*
 * Builds function objects of each kind from text and checks their values, their refusal when
 * malformed, and the form they are written in. Small helpers wrap a program, sample data or a
 * stitching into a complete object with one input, so a case spells out just what it tests. A
 * function is read through Resource, evaluated or written to an object, and where it is written
 * back the new object is read again and compared. Objects are numbered from 10, which lets a case
 * refer to its second object as 11 0 R.
 */
#include "color_objects.h"
#include "graphics/color/calculator.h"
#include "graphics/color/function.h"
#include "graphics/conversion/function_to_object.h"
#include "graphics/conversion/kel_streams.h"
#include "tovk/pd/color.h"

namespace tovk {
namespace {

// C0 and C1 are left to their defaults of 0 and 1, so with the exponent 1 the result is x itself.
const std::string identity = "<</FunctionType 2/Domain[0 1]/N 1>>";

// One input and one output: the program has to leave a single number, which is clipped to -9 to 9.
std::string calculator(const std::string& program) {
  return streamOf("/FunctionType 4/Domain[0 1]/Range[-9 9]", program);
}

std::string sampled(const std::string& entries, const std::string& data) {
  return streamOf("/FunctionType 0/Domain[0 1]/Range[0 1]" + entries, data);
}

std::string stitching(const std::string& entries) { return "<</FunctionType 3/Domain[0 1]" + entries + ">>"; }

TEST(Functions, EvaluateAndSurviveBeingWrittenBack) {
  // Worked through in turn: 1 + 0.5² * 2 = 1.5. The samples 0x33 and 0xFF are 0.2 and 1, and the
  // reversed Encode puts 0.25 at 0.75, giving 0.2 + 0.75 * 0.8 = 0.8. In the stitching, 0.6 lies a
  // fifth of the way into the second part, whose Encode runs backwards: 1 - 0.2 = 0.8. The
  // calculator takes its else branch, where the two divisions cancel and neg remains.
  const struct {
    std::string object;
    float input, output;
  } cases[] = {
      {"<</FunctionType 2/Domain[-1 1]/N 2.0/C0[1]/C1[3]>>", -0.5f, 1.5f},
      {sampled("/Size 2/BitsPerSample 8/Encode[1 0]", "\x33\xFF"), 0.25f, 0.8f},
      {stitching("/Functions[" + identity + identity + "]/Bounds[.5]/Encode[0 1 1 0]"), 0.6f, 0.8f},
      {stitching("/Functions " + identity + "/Bounds[]/Encode[1 0]"), 0.25f, 0.75f},
      {calculator("{dup 0.5 gt {pop 1} {0.0000001 div 10000000 div neg} ifelse} % end"), 0.25f, -0.25f},
      {"/Default", 2, 1},
  };
  for (const auto& [object, input, output] : cases) {
    SCOPED_TRACE(object);
    const ObjectsDoc doc({object});
    float result = 0;
    PDApplyFunction(doc.object(), &input, &result);
    EXPECT_NEAR(result, output, 1e-5);
    const CQELFunction function = Resource<Function>(doc.object())->function;
    KelObj written;
    QELFunctionGetKelObj(reinterpret_cast<QELFunction>(function.get()), doc.kel(), &written);
    // Compares the functions and not their text, as the written object may be laid out
    // differently.
    EXPECT_TRUE(FunctionEqual(Resource<Function>(written)->function, function));
  }
}

// Many cases break one rule each. An exponent of .5 has no real value over a domain reaching -1.
// Three samples of 12 bits need 36 bits, and four bytes hold 32. The largest Size would overflow a
// 32-bit count of bits. A stitching that names object 10 contains itself. The 100000 open braces
// have to end in an error and not exhaust the stack.
TEST(Functions, RefuseWhatIsNotValid) {
  const BXErrorCode invalid = err::invalidFunction;
  expectRefused<Resource<Function>>({
      {invalid, {"/Foo"}},
      {invalid, {"<</FunctionType 1/Domain[0 1]>>"}},
      {invalid, {"<</FunctionType 2/Domain[1 0]/N 1>>"}},
      {invalid, {"<</FunctionType 2/Domain[-1 1]/N .5>>"}},
      {invalid, {"<</FunctionType 2/Domain[0 1]/Range[0 1 0 1]/C0[0]/N 1>>"}},
      {invalid, {stitching("/Functions[11 0 R 11 0 R]/Bounds[1.5]/Encode[0 1 0 1]"), identity}},
      {invalid, {stitching("/Functions[11 0 R 11 0 R]/Bounds[.5]/Encode[0 1]"), identity}},
      {err::badNestedContent, {stitching("/Functions[10 0 R]/Bounds[]/Encode[0 1]")}},
      {invalid, {sampled("/Size[2]/BitsPerSample 3", "ab")}},
      {invalid, {sampled("/Size[3]/BitsPerSample 12", "abcd")}},
      {invalid, {sampled("/Size[2147483647]/BitsPerSample 32", "abcd")}},
      {err::numberTooSmall, {sampled("/Size[0]/BitsPerSample 8", "")}},
      {invalid, {streamOf("/FunctionType 4/Domain[0 1]", "{}")}},
      {invalid, {calculator("{1 foo}")}},
      {invalid, {calculator("{1 add")}},
      {invalid, {calculator("{1} {2}")}},
      {invalid, {calculator(std::string(100000, '{'))}},
      {err::outOfRange, {calculator("{4294967296}")}},
  });
}

TEST(Functions, KnowTheIdentityAndTheSpotFunctions) {
  // As one-bit samples, 0x40 starts with 0, 1 and so interpolates to the identity, while 0x80
  // starts with 1, 0 and is its reverse.
  const ObjectsDoc doc(
      {identity, sampled("/Size[2]/BitsPerSample 1", "\x40"), sampled("/Size[2]/BitsPerSample 1", "\x80")});
  EXPECT_EQ(Resource<Function>(doc.object(10))->name, atoms::Identity);
  EXPECT_EQ(Resource<Function>(doc.object(11))->name, atoms::Identity);
  EXPECT_EQ(Resource<Function>(doc.object(12))->name, BXAtomNull);

  for (const SpotFunctionText& spot : predefinedSpotFunctions())
    EXPECT_EQ(atomText(SpotFunctionNameOf(PDGetNamedFunction(atomFromText(spot.name)))), spot.name);
  // Here |x| + |y| is 1.25, past 1, which selects the outer branch of Round: 0.25² + 0.5² - 1 =
  // -0.6875. The inner one would give 0.1875.
  const float corner[] = {0.75f, -0.5f};
  float round = 0;
  PDGetNamedFunction(atomFromText("Round"))->ApplyFunction(corner, &round);
  EXPECT_FLOAT_EQ(round, 0.0625f + 0.25f - 1);
}

TEST(Functions, AreWrittenInLinesAndSharedPartsOnce) {
  const ObjectsDoc doc({calculator("{1 2 3 4 5 6 7 8 9 10 11 12 13 14 15 true {pop} if}"),
                        stitching("/Functions[10 0 R 10 0 R]/Bounds[.5]/Encode[0 1 0 1]")});
  const KelObj parts = KelDictGet(
      QELFunctionToKelObj(doc.kel(), Resource<Function>(doc.object(11))->function), atoms::Functions);
  // Both parts are object 10 in the source and must come out as one object, not two copies.
  EXPECT_TRUE(KelObjEqual(KelArrayGet(parts, 0), KelArrayGet(parts, 1)));
  const Vector<uint8_t> text = ReadDecodedData(KelArrayGet(parts, 0), toTheEnd);
  // The line break falls between two tokens, where it cannot change the program.
  EXPECT_EQ(std::string(text.begin(), text.end()), "{1 2 3 4 5 6 7 8 9 10 11 12 13 14 15 \ntrue {pop }if }");
}

}  // namespace
}  // namespace tovk
