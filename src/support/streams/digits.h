/* Decimal digits of real numbers, for writers that place the point themselves. */
#pragma once

namespace tovk {

/* The value is 0.d1d2d3... * 10^point. */
struct Digits {
  static constexpr int most = 17;
  char text[most];
  int count; /* the digits in `text`; all later ones are zeros */
  int point;
  bool negative;

  char at(int index) const { return index >= 0 && index < count ? text[index] : '0'; }
  void dropZeros() {
    while (count > 0 && text[count - 1] == '0') --count;
  }
};

/* The value rounded to `count` (1 to 17) significant digits. Subnormal numbers count as 0. */
Digits FormatDoubleDigits(double value, int count);
/* The value rounded to `places` decimal places. */
Digits BXfcvt(double value, int places);

}  // namespace tovk
