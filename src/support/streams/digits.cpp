#include "support/streams/digits.h"

#include <algorithm>
#include <charconv>
#include <cmath>

namespace tovk {

Digits FormatDoubleDigits(double value, int count) {
  Digits digits = {};
  if (!std::isnormal(value)) return digits;
  char text[32]; /* d.ddde-ddd */
  char* end =
      std::to_chars(text, text + sizeof text, std::fabs(value), std::chars_format::scientific, count - 1).ptr;
  char* exponent = std::find(text, end, 'e') + 1;
  for (char* digit = text; digit < exponent - 1; ++digit) {
    if (*digit != '.') digits.text[digits.count++] = *digit;
  }
  if (*exponent == '+') ++exponent;
  std::from_chars(exponent, end, digits.point);
  ++digits.point;
  digits.negative = value < 0;
  return digits;
}

Digits BXfcvt(double value, int places) {
  Digits digits = FormatDoubleDigits(value, Digits::most);
  int count = digits.point + places;
  if (count >= Digits::most) return digits;
  if (count > 0) return FormatDoubleDigits(value, count);
  if (count == 0 && digits.at(0) >= '5') { /* the value rounds up to 10^-places */
    digits.text[0] = '1';
    digits.count = 1;
    ++digits.point;
  } else {
    digits.count = 0;
  }
  return digits;
}

}  // namespace tovk
