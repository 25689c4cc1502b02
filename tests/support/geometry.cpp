/*
 * Checks fixed-point and floating-point geometry: arithmetic at the edges of its range, numbers as
 * text, matrices, rectangles and quads. Expected results are worked out by hand and compared by
 * two overloads of expectEqual, one for fixed matrices and one for float rectangles. The two kinds
 * of matrices take their operands in opposite order: the fixed concatenation applies its second
 * operand first, the float one its first. Several calls write their result over their own input,
 * so the functions have to allow that.
 */
#include <gtest/gtest.h>

#include "support/geometry/fixed_geometry.h"
#include "support/geometry/float_geometry.h"

using namespace tovk;

namespace {

// Builds a 16.16 number, so 1.5 becomes 98304. The cast cuts toward zero instead of rounding, and
// the value must lie within the range of BXFixed, because converting a double beyond it is
// undefined.
constexpr BXFixed fixed(double value) { return static_cast<BXFixed>(value * 65536); }

// On failure this prints the six numbers of the actual matrix as decimals, since raw fixed values
// are hard to read.
void expectEqual(const BXFixedMatrix& expected, const BXFixedMatrix& matrix) {
  EXPECT_TRUE(BXFixedMatrixEqual(&expected, &matrix))
      << BXFixedToDouble(matrix.a) << ' ' << BXFixedToDouble(matrix.b) << ' ' << BXFixedToDouble(matrix.c)
      << ' ' << BXFixedToDouble(matrix.d) << ' ' << BXFixedToDouble(matrix.h) << ' '
      << BXFixedToDouble(matrix.v);
}

TEST(Fixed, RoundsAwayFromZeroAndSaturates) {
  EXPECT_EQ(BXFixedMul(fixed(1.5), fixed(1.5)), fixed(2.25));
  EXPECT_EQ(BXFixedMul(fixedMax, fixed(2)), fixedMax);
  EXPECT_EQ(BXFixedMul(-fixedOne, fixedMax), -fixedMax);
  // The exact product is -0.5 of the smallest unit. Halves go away from zero, so it becomes -1 and
  // not 0.
  EXPECT_EQ(BXFixedMul(0x8000, -1), -1);
  EXPECT_EQ(BXFixedDiv(5, 0), fixedMax);
  EXPECT_EQ(BXFixedDiv(-5, 0), fixedMin);
  // 65536 / 3 is 21845.33, which rounds to 21845 or 0x5555.
  EXPECT_EQ(BXFixedDiv(fixed(1), fixed(3)), 0x5555);
  // Here 32767 times 2 has to stop at 0x7FFF0000, whereas BXFixedMul above goes on to fixedMax.
  EXPECT_EQ(BXFixedMulFast(0x7FFF0000, fixed(2)), 0x7FFF0000);
  EXPECT_EQ(FloatToBXFixed(32768.0), fixedMax);
  EXPECT_EQ(FloatToBXFixed(-32768.0), fixedMin);
  EXPECT_EQ(FloatToBXFixed(0.5 / 65536), 1);
  EXPECT_EQ(FloatToBXFixed(__builtin_nan("")), 0);
  // The quotient is 32768, one more than the largest whole number that fits, so it saturates.
  EXPECT_EQ(BXInt16RatioToFixed(-32768, -1), fixedMax);
}

TEST(Fixed, GoesToTextAndBack) {
  struct Case {
    BXFixed number;
    uint32_t size;
    int16_t places;
    const char* text;
  };
  // The size includes the closing zero: 123 in 3 bytes leaves room for "12", and 1.5 in 3 bytes
  // gives "1" because a point is not left at the end. Zeros at the end are dropped and a number
  // that rounds to zero has no sign. The largest number stays at 32767.99, although rounding would
  // make it 32768.
  for (const Case& c : {Case{fixed(1.5), 10, 2, "1.5"},
                        {-1, 10, 2, "0"},
                        {fixedMax, 16, 2, "32767.99"},
                        {fixedMin, 16, 9, "-32768"},
                        {fixed(123), 3, 0, "12"},
                        {fixed(-0.25), 16, 5, "-0.25"},
                        {1, 16, 5, "0.00002"},
                        {fixed(2.999), 16, 2, "3"},
                        {fixed(1.5), 3, 2, "1"},
                        {fixed(7), 1, 2, ""}}) {
    char buffer[16];
    BXFixedToCString(c.number, buffer, c.size, c.places);
    EXPECT_STREQ(buffer, c.text);
  }
  // Blanks and zeros in front are skipped, either side of the point may be missing, numbers out of
  // range saturate, and text without a number gives 0.
  for (const auto& [text, number] : {std::pair{"  -0012.5", fixed(-12.5)},
                                     {"32767.99999", fixedMax},
                                     {"32768", fixedMax},
                                     {"-32768", fixedMin},
                                     {"99999999999999999999", fixedMax},
                                     {".5", fixed(.5)},
                                     {"1.", fixed(1)},
                                     {"abc", 0}}) {
    EXPECT_EQ(BXCStringToFixed(text), number) << text;
  }
  /* Five places tell any two numbers apart. */
  for (int64_t number = fixedMin; number <= fixedMax; number += 65521) {
    char buffer[16];
    BXFixedToCString(static_cast<BXFixed>(number), buffer, sizeof buffer, 5);
    ASSERT_EQ(BXCStringToFixed(buffer), number) << buffer;
  }
}

TEST(FixedMatrix, ConcatenatesAndInverts) {
  BXFixedMatrix twice = {fixed(2), 0, 0, fixed(2), 0, 0}, move = {fixedOne, 0, 0, fixedOne, fixed(10), 0}, m;
  BXFixedMatrixConcat(&m, &twice, &move);
  expectEqual({fixed(2), 0, 0, fixed(2), fixed(20), 0}, m);

  BXFixedMatrix both = {fixed(2), 0, 0, fixed(2), fixed(10), fixed(10)};
  // The result is written over the input. The matrix maps x to 2x + 10, so its inverse maps x to x
  // / 2 - 5.
  expectEqual({fixed(.5), 0, 0, fixed(.5), fixed(-5), fixed(-5)}, *BXFixedMatrixInvert(&both, &both));
  // The determinant is 1 * 4 - 2 * 2 = 0. A matrix without an inverse gives the identity.
  BXFixedMatrix flat = {fixed(1), fixed(2), fixed(2), fixed(4), 7, 7};
  expectEqual(fixedIdentity, *BXFixedMatrixInvert(&flat, &flat));

  // It maps (x, y) to (-y, x), so the corners (1, 2) and (3, 4) go to (-2, 1) and (-4, 3). The
  // result must be put in order again, with the smaller x on the left and the larger y on top.
  BXFixedMatrix quarter = {0, fixedOne, -fixedOne, 0, 0, 0}; /* a quarter turn to the left */
  BXFixedRect rect = {fixed(1), fixed(4), fixed(3), fixed(2)};
  BXFixedMatrixTransformRect(&rect, &quarter, &rect);
  BXFixedRect expected = {fixed(-4), fixed(3), fixed(-2), fixed(1)};
  EXPECT_TRUE(BXFixedRectEqual(&rect, &expected));
}

// The arguments go left, bottom, right, top, while the fields of BXFixedRect go left, top, right,
// bottom.
BXFixedQuad quadOf(double left, double bottom, double right, double top) {
  BXFixedRect rect = {fixed(left), fixed(top), fixed(right), fixed(bottom)};
  BXFixedQuad quad;
  BXFixedRectToQuad(&rect, &quad);
  return quad;
}

TEST(FixedQuad, Overlaps) {
  struct Case {
    BXFixedQuad other;
    bool overlaps;
  };
  BXFixedQuad page = quadOf(-9000, -9000, 9000, 9000); /* far larger than products of 32 bits allow */
  for (const Case& c : {Case{page, true},
                        {quadOf(9000, 0, 9500, 50), true},      /* touching */
                        {quadOf(-200, -200, -100, -100), true}, /* inside, left of the origin */
                        {quadOf(9100, 0, 9500, 50), false},
                        {quadOf(-9500, 0, -9100, 50), false}}) {
    // Both orders are asked, because a quad that lies wholly inside the other has to be found from
    // either side.
    EXPECT_EQ(BXFixedQuadsOverlap(&page, &c.other), c.overlaps);
    EXPECT_EQ(BXFixedQuadsOverlap(&c.other, &page), c.overlaps);
  }
}

void expectEqual(const FloatRect& expected, const FloatRect& rect) {
  EXPECT_EQ(expected.x0, rect.x0);
  EXPECT_EQ(expected.y0, rect.y0);
  EXPECT_EQ(expected.x1, rect.x1);
  EXPECT_EQ(expected.y1, rect.y1);
}

TEST(FloatRect, EmptyOnesHaveSwappedCorners) {
  // A rectangle without width is neither empty nor non-empty; the two functions are not opposites.
  // Only swapped corners make one empty.
  FloatRect line = {0, 0, 0, 5}, inverted = {5, 5, 1, 1}, small = {1, 1, 2, 2}, unit = {0, 0, 1, 1},
            far = {2, 2, 3, 3}, r;
  EXPECT_FALSE(FloatRectIsEmpty(&line) || FloatRectIsNonEmpty(&line));
  // An empty rectangle adds nothing to a union, though its corners at 5 and 1 would widen a plain
  // minimum and maximum.
  FloatRectUnion(&r, &inverted, &small);
  expectEqual(small, r);
  // The larger of the lower corners is 2 and the smaller of the upper ones is 1, so the result has
  // swapped corners and thereby counts as empty.
  FloatRectIntersect(&r, &unit, &far);
  expectEqual({2, 2, 1, 1}, r);
  IntRect rounded;
  // The results fit adding a half and cutting toward zero: -1.7 becomes -1.2 and then -1, not the
  // nearest number -2, while 2.5 becomes 3.
  FloatRect odd = {-1.7f, 0.2f, 2.5f, 3.49f};
  FloatRectRoundToInt(&rounded, &odd);
  EXPECT_TRUE(rounded.x0 == -1 && rounded.y0 == 0 && rounded.x1 == 3 && rounded.y1 == 3);
  BXFixedRect widest;
  FloatRectToBXFixedRect(&widest, &floatRectInfinite);
  EXPECT_TRUE(widest.left == fixedMin && widest.top == fixedMax && widest.right == fixedMax &&
              widest.bottom == fixedMin);
}

TEST(FloatMatrix, AppliesTheFirstOperandFirst) {
  FloatMatrix move = {1, 0, 0, 1, 10, 0}, twice = {2, 0, 0, 2, 0, 0}, m;
  FloatMatrixConcat(&m, &move, &twice);
  BXRealPoint p = FloatMatrixTransformPoint({0, 0}, &m);
  EXPECT_EQ(p.x, 20);
  p = FloatMatrixInvTransformPoint(p, &m);
  EXPECT_EQ(p.x, 0);
  // The matrix maps x to 2x + 20, so its inverse maps x to x / 2 - 10 and the unit square starts
  // at -10 with sides of a half.
  FloatMatrixInvert(&m, &m);
  expectEqual({-10, 0, -9.5, .5}, [&] {
    FloatRect r = {0, 0, 1, 1};
    FloatMatrixTransformRect(&r, &r, &m);
    return r;
  }());
  FloatMatrix flat = {0, 0, 0, 0, 5, 5};
  FloatMatrixInvert(&flat, &flat);
  EXPECT_TRUE(FloatMatrixIsEqual(&flat, &floatIdentity));

  // The point (4, 4) lies 1 to the right of the centre. Scaled by 2 and turned by 90 degrees, it
  // lies 2 above it, at (3, 6). The sine and cosine are not exact in floats, so the checks allow a
  // small difference.
  FloatMatrixScaleRotateAbout(&m, 3, 4, 2, 90);
  BXRealPoint centre = FloatMatrixTransformPoint({3, 4}, &m), right = FloatMatrixTransformPoint({4, 4}, &m);
  EXPECT_NEAR(centre.x, 3, 1e-5);
  EXPECT_NEAR(centre.y, 4, 1e-5);
  EXPECT_NEAR(right.x, 3, 1e-5);
  EXPECT_NEAR(right.y, 6, 1e-5);
}

}  // namespace
