/* Numbers as decimal text, and conversions that raise err::outOfRange for a value that does not fit.
 * Conversions between integers are checkedCast (support/checked.h). */
#pragma once

#include <concepts>
#include <cstdint>
#include <string_view>

#include "support/checked.h"
#include "tovk/bx.h"

namespace tovk {

/* Parses white space, an optional sign, more white space and digits. A value beyond 32 bits wraps around.
 * Returns a pointer to the character after the number. */
const char* BXParseInt32(const char* text, int32_t* value);

/* Parses the decimal number at the start of the text, after white space, whatever the locale. Returns 0 if
 * there is none, and infinity if it is too large. */
double BXatofChecked(std::string_view text);

/* Truncates toward zero. Raises for NaN and for a value that does not fit. */
template <std::integral To>
To checkedTruncate(double value) {
  constexpr double above = 2.0 * static_cast<double>(std::numeric_limits<To>::max() / 2 + 1);
  require(value >= static_cast<double>(std::numeric_limits<To>::min()) && value < above, err::outOfRange);
  return static_cast<To>(value);
}

/* Round to the nearest integer, halves away from zero. The values -2147483648.5 and 2^63 still give the
 * type's limit. */
int32_t BXDoubleToInt32Rounded(double value);
int64_t BXDoubleToInt64Rounded(double value);

float BXCheckedFloat(double value);
BXFixed BXCheckedInt64ToFixed(int64_t value);

/* Rounds halves away from zero. 32768 exactly becomes the largest fixed number. */
BXFixed BXFloatToFixedChecked(double value);

}  // namespace tovk
