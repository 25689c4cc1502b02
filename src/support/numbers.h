/* Numbers as decimal text, and conversions that raise what does not fit (err::outOfRange). Conversions
 * between integers are checkedCast (support/checked.h). */
#pragma once

#include <concepts>
#include <cstdint>
#include <string_view>

#include "support/checked.h"
#include "tovk/bx.h"

namespace tovk {

/* Reads white space, a sign, white space and digits; the value wraps. Returns the end of the number. */
const char* BXParseInt32(const char* text, int32_t* value);

/* The longest decimal number in front, after white space, whatever the host's locale; 0 when there is none.
 * What is too large is infinite. */
double BXatofChecked(std::string_view text);

/* The whole part of a real number. NaN does not fit anywhere. */
template <std::integral To>
To checkedTruncate(double value) {
  constexpr double above = 2.0 * static_cast<double>(std::numeric_limits<To>::max() / 2 + 1);
  require(value >= static_cast<double>(std::numeric_limits<To>::min()) && value < above, err::outOfRange);
  return static_cast<To>(value);
}

/* The nearest integer, halves away from zero; what rounds just past the range becomes its end. */
int32_t BXDoubleToInt32Rounded(double value);
int64_t BXDoubleToInt64Rounded(double value);

float BXCheckedFloat(double value);
BXFixed BXCheckedIntToFixed(int64_t value);

/* Rounds halves away from zero. 32768 exactly becomes the largest fixed number. */
BXFixed BXFloatToFixedChecked(double value);

}  // namespace tovk
