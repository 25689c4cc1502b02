/*
 * Reads numbers from text and converts between number types. The conversions test the range before
 * they cast, because casting a double that does not fit is undefined.
 */
#include "support/numbers.h"

#include <locale.h>
#include <stdlib.h>

#include <cfloat>
#include <cmath>

#include "support/strings.h"

namespace tovk {

const char* BXParseInt32(const char* text, int32_t* value) {
  auto skipSpace = [&] {
    while (BXisspace(*text)) ++text;
  };
  skipSpace();
  bool negative = *text == '-';
  if (negative || *text == '+') ++text;
  skipSpace();
  // Unsigned, so that overflow wraps instead of being undefined: "4294967297" gives 1.
  uint32_t sum = 0;
  for (; BXisdigit(*text); ++text) sum = sum * 10 + static_cast<uint32_t>(*text - '0');
  *value = static_cast<int32_t>(negative ? 0 - sum : sum);
  return text;
}

double BXatofChecked(std::string_view text) {
  static const locale_t plainC = newlocale(LC_ALL_MASK, "C", nullptr);
  while (!text.empty() && BXisspace(text[0])) text.remove_prefix(1);
  /* strtod also reads hexadecimal numbers and words such as "nan", so cut the text before them. */
  text = text.substr(0, text.find_first_not_of("0123456789.+-eE"));
  // The copy supplies the terminating zero that a view may lack.
  return strtod_l(String(text).c_str(), nullptr, plainC);
}

int32_t BXDoubleToInt32Rounded(double value) {
  // NaN fails both comparisons and so raises. -2147483648.5 rounds to -2147483649, which
  // `saturate` brings back to the limit.
  require(value >= -2147483648.5 && value < 2147483647.5, err::outOfRange);
  return saturate<int32_t>(std::round(value));
}

int64_t BXDoubleToInt64Rounded(double value) {
  require(value >= -0x1p63 && value <= 0x1p63, err::outOfRange);
  return saturate<int64_t>(std::round(value));
}

float BXCheckedFloat(double value) {
  require(value >= -FLT_MAX && value <= FLT_MAX, err::outOfRange);
  return static_cast<float>(value);
}

BXFixed BXCheckedInt64ToFixed(int64_t value) {
  require(value >= -32768 && value <= 32767, err::outOfRange);
  return static_cast<BXFixed>(value * 65536);
}

BXFixed BXFloatToFixedChecked(double value) {
  require(value >= -32768 && value <= 32768, err::outOfRange);
  // 1.5 gives 98304; 32768 gives 2^31, one too many, and is saturated to 2147483647.
  return saturate<BXFixed>(std::round(value * 65536));
}

}  // namespace tovk
