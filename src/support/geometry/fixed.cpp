/*
 * Does arithmetic on 16.16 numbers and converts them to and from floating point and decimal text.
 * Multiplication, division and conversion from floating point compute in double and end in
 * roundToFixed, so they share one rule for rounding and saturation. The text functions use
 * integers, with the fraction widened from 16 to 28 bits.
 */
#include "support/geometry/fixed.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "support/checked.h"
#include "support/strings.h"

namespace tovk {
namespace {

/* Rounds a value that is already multiplied by 65536. Halves go away from zero, overflow saturates, and
 * NaN becomes 0. */
BXFixed roundToFixed(double scaled) { return saturate<BXFixed>(scaled < 0 ? scaled - 0.5 : scaled + 0.5); }

bool isWhole(BXFixed x) { return (x & 0xFFFF) == 0; }

BXFixed wrappingMul(BXFixed a, BXFixed b) { return static_cast<BXFixed>(static_cast<int64_t>(a) * b); }

}  // namespace

// When both factors are whole, a positive overflow stops at 32767.0 and not at fixedMax: 300 * 200
// gives 32767.0. Multiplying by -1 goes through fixedSub, so fixedMin stays fixedMin.
BXFixed BXFixedMulFast(BXFixed a, BXFixed b) {
  if (b == fixedOne) return a;
  if (a == fixedOne) return b;
  if (b == -fixedOne) return fixedSub(0, a);
  if (a == -fixedOne) return fixedSub(0, b);
  if (isWhole(a) && isWhole(b)) return std::clamp((a >> 16) * (b >> 16), -32768, 32767) * fixedOne;
  // A whole factor times the raw value of the other needs no rounding: 2 * 0x8000 (one half) is
  // 0x10000.
  if (isWhole(a)) return wrappingMul(a >> 16, b);
  if (isWhole(b)) return wrappingMul(b >> 16, a);
  return BXFixedMul(a, b);
}

// Infinity stays infinity whatever is added: fixedMax plus -1.0 is still fixedMax. fixedMax is
// tested first, so it wins over fixedMin.
BXFixed BXFixedAddClamped(BXFixed a, BXFixed b) {
  if (a == fixedMax || b == fixedMax) return fixedMax;
  if (a == fixedMin || b == fixedMin) return fixedMin;
  return static_cast<BXFixed>(std::clamp<int64_t>(int64_t{a} + b, fixedMin, fixedMax));
}

// The cast drops the rest instead of rounding. It cannot overflow, as the largest root is about
// 181.
BXFixed BXFixedSqrt(BXFixed x) {
  return static_cast<BXFixed>(std::sqrt(std::abs(BXFixedToDouble(x))) * 65536);
}

BXFixed BXFixedHypot(BXFixed x, BXFixed y) {
  return BXFloatToFixed(std::hypot(BXFixedToDouble(x), BXFixedToDouble(y)));
}

// A zero divisor gives infinity with the sign of a, and 0 / 0 gives fixedMax. The one quotient
// that does not fit is -32768 / -1, so an upper bound is enough.
BXFixed BXInt16RatioToFixed(int16_t a, int16_t b) {
  if (b == 0) return a < 0 ? fixedMin : fixedMax;
  return static_cast<BXFixed>(std::min<int64_t>(int64_t{a} * fixedOne / b, fixedMax));
}

BXFixed BXFloatToFixed(double number) { return roundToFixed(number * 65536); }

}  // namespace tovk

using namespace tovk;

// A product whose result fits is below 2^47 before the division, which a double holds exactly.
BXFixed BXFixedMul(BXFixed a, BXFixed b) { return roundToFixed(static_cast<double>(a) * b / 65536); }

BXFixed BXFixedDiv(BXFixed a, BXFixed b) {
  if (b == 0) return a < 0 ? fixedMin : fixedMax;
  return roundToFixed(static_cast<double>(a) / b * 65536);
}

// A float has 24 significant bits, so from 256 upwards the lowest bits can be lost.
float BXFixedToFloat(BXFixed number) { return static_cast<float>(BXFixedToDouble(number)); }

BXFixed FloatToBXFixed(double number) { return BXFloatToFixed(static_cast<float>(number)); }

/* A fraction is held in units of 2^-28: enough for about nine decimal places, while multiplying by 10 for the
 * next digit still fits 32 bits. */
constexpr uint32_t fractionOne = 1 << 28;

/* For each number of decimal places, the remainder (in units of 2^-28) below which no more digits are
 * written. */
constexpr uint32_t tolerances[] = {0x0FFFFFFF, 0x1999999, 0x28F5C2, 0x41893, 0x68DB,
                                   0xA7C,      0x10C,     0x1A,     0x2,     0};

void BXFixedToCString(BXFixed number, char* buffer, uint32_t size, int16_t places) {
  if (!buffer || size == 0) return;
  int place = std::clamp<int>(places, 0, 9);
  // Negating as unsigned gives fixedMin its magnitude of 32768, which a BXFixed cannot hold.
  uint32_t magnitude = number < 0 ? 0u - static_cast<uint32_t>(number) : static_cast<uint32_t>(number);
  // Adds half a unit of the last place, to round. A carry goes into the whole part: 1.9999 with
  // two places becomes 2.
  uint32_t fraction = ((magnitude & 0xFFFF) << 12) + tolerances[place] / 2 + 1;
  uint32_t whole = (magnitude >> 16) + fraction / fractionOne;
  fraction %= fractionOne;
  if (fraction <= tolerances[place]) fraction = 0;
  if (whole > 32767) {
    whole = number < 0 ? 32768 : 32767;
    fraction = number < 0 ? 0 : fractionOne - 1;
  }

  char text[24]; /* a sign, five digits, a point and nine digits */
  size_t length = 0;
  // Decided after rounding, so that -0.001 with two places is written as 0 and not -0.
  if (number < 0 && (whole || fraction)) text[length++] = '-';
  length = static_cast<size_t>(std::to_chars(text + length, std::end(text), whole).ptr - text);
  size_t point = length;
  if (fraction) text[length++] = '.';
  // The remainder and the tolerance both grow tenfold per digit, so trailing zeros are left out:
  // 0.5 with two places gives .5. A remainder never exceeds tolerances[0], which ends the loop
  // before the index can go negative.
  while (fraction > tolerances[place]) {
    --place;
    uint64_t next = uint64_t{fraction} * 10;
    text[length++] = static_cast<char>('0' + next / fractionOne);
    fraction = static_cast<uint32_t>(next % fractionOne);
  }
  // A short buffer cuts the text: 12.5 in four bytes becomes 12.
  size_t count = std::min<size_t>(size - 1, length);
  if (count == point + 1) count = point; /* no point without a digit */
  std::copy_n(text, count, buffer);
  buffer[count] = 0;
}

BXFixed BXCStringToFixed(const char* text) {
  if (!text) return 0;
  while (BXisspace(*text)) ++text;
  bool negative = *text == '-';
  if (*text == '-' || *text == '+') ++text;
  int64_t value = 0;
  // Capping at 32768, which is already out of range, keeps long numbers from overflowing while
  // their digits are still consumed.
  for (; BXisdigit(*text); ++text) value = std::min<int64_t>(value * 10 + (*text - '0'), 32768);
  value *= fractionOne;
  if (text[0] == '.' && BXisdigit(text[1])) {
    int64_t unit = fractionOne;
    // The unit falls from 2^28 to 2 after eight digits; further ones are ignored.
    for (++text; BXisdigit(*text) && unit >= 10; ++text) {
      unit /= 10;
      value += unit * (*text - '0');
    }
  }
  // Rounds from 28 to 16 fraction bits while the value is still a magnitude, so halves go away
  // from zero.
  value = (value + 2048) >> 12;
  if (value > fixedMax) return negative ? fixedMin : fixedMax;
  return static_cast<BXFixed>(negative ? -value : value);
}
