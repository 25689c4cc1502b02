/*
 * Checks the helpers for C strings and the conversions of numbers, mostly at the edges. The string
 * tests use nulls, full buffers and searches from both ends. The number tests put the last value
 * that is accepted beside the first that raises.
 */
#include "support/strings.h"

#include <gtest/gtest.h>

#include <limits>

#include "raises.h"
#include "support/numbers.h"

using namespace tovk;

TEST(Strings, NullsCompareAsDocumented) {
  EXPECT_TRUE(BXstrequal(nullptr, nullptr));
  EXPECT_FALSE(BXstrequal(nullptr, "a"));
  EXPECT_EQ(BXstrcmp(nullptr, "a"), 0);
  EXPECT_EQ(BXstrcmp("a", nullptr), 1);
  EXPECT_EQ(BXstricmp("ABC\xE9", "abc\xE9"), 0);
  EXPECT_GT(BXstricmp("abd", "ABC"), 0);
  EXPECT_EQ(BXstrnicmp("abX", "ABy", 2), 0);
}

TEST(Strings, CopiesStayInTheirBuffer) {
  char buffer[8] = "1234567";
  // The size counts the terminator, so three letters are copied, and what lies behind it stays.
  BXstrnzcpy(buffer, "abcdef", 4);
  EXPECT_STREQ(buffer, "abc");
  EXPECT_EQ(buffer[4], '5');
  // The limit is that of the whole buffer and not of what is added: five letters and the
  // terminator.
  BXstrlcat(buffer, "defgh", 6);
  EXPECT_STREQ(buffer, "abcde");
  BXstrlcat(buffer, "x", 3); /* full already */
  EXPECT_STREQ(buffer, "abcde");
  // Returns what was written, 3, where the standard snprintf would return 5.
  EXPECT_EQ(BXsnprintf(buffer, 4, "%d", 12345), 3);
  EXPECT_STREQ(buffer, "123");
}

TEST(Strings, PatternsAreFoundFromBothEnds) {
  const char text[] = "%%EOF\n%%EOF\n%%EO";
  size_t length = sizeof text - 1;
  auto at = [&](const uint8_t* found) { return found ? found - reinterpret_cast<const uint8_t*>(text) : -1; };
  EXPECT_EQ(at(BXMemSearch(text, length, "%%EOF", 5)), 0);
  // The "%%EO" at 12 is cut short, so the last full match is at 6.
  EXPECT_EQ(at(BXMemSearchBackward(text, length, "%%EOF", 5)), 6);
  EXPECT_EQ(at(BXMemSearch(text + 7, length - 7, "%%EOF", 5)), -1);
  EXPECT_EQ(at(BXMemSearchBackward(text, 4, "%%EOF", 5)), -1);
  EXPECT_EQ(at(BXMemSearch(text, length, "", 0)), 0);
}

TEST(Numbers, ParsedFromText) {
  int32_t value;
  EXPECT_STREQ(BXParseInt32(" - 42x", &value), "x");
  EXPECT_EQ(value, -42);
  // One more than INT32_MAX wraps to INT32_MIN and raises nothing.
  EXPECT_STREQ(BXParseInt32("+2147483648", &value), "");
  EXPECT_EQ(value, INT32_MIN);
  BXParseInt32("none", &value);
  EXPECT_EQ(value, 0);
}

TEST(Numbers, RoundHalvesAwayFromZeroAndRaiseWhatDoesNotFit) {
  const double nan = std::numeric_limits<double>::quiet_NaN();
  EXPECT_EQ(BXFloatToFixedChecked(1.5), 0x18000);
  EXPECT_EQ(BXFloatToFixedChecked(-0.5 / 65536), -1);
  // 32768 * 65536 is one more than INT32_MAX. This edge is clamped, and only what lies beyond it
  // raises.
  EXPECT_EQ(BXFloatToFixedChecked(32768), INT32_MAX);
  EXPECT_EQ(BXFloatToFixedChecked(-32768), INT32_MIN);
  for (double value : {32768.001, -32768.001, nan})
    EXPECT_RAISE(err::outOfRange, BXFloatToFixedChecked(value));
  EXPECT_EQ(BXCheckedInt64ToFixed(-32768), INT32_MIN);
  EXPECT_RAISE(err::outOfRange, BXCheckedInt64ToFixed(32768));

  EXPECT_EQ(BXDoubleToInt32Rounded(-2.5), -3);
  // Rounding comes before the check: .4 goes down and fits, while .5 would go up and raises.
  EXPECT_EQ(BXDoubleToInt32Rounded(2147483647.4), INT32_MAX);
  EXPECT_EQ(BXDoubleToInt32Rounded(-2147483648.5), INT32_MIN);
  for (double value : {2147483647.5, -2147483649.0, nan})
    EXPECT_RAISE(err::outOfRange, BXDoubleToInt32Rounded(value));
  // Rounding clamps 2^63, whereas checkedTruncate raises for it below.
  EXPECT_EQ(BXDoubleToInt64Rounded(0x1p63), INT64_MAX);

  EXPECT_EQ(checkedTruncate<uint32_t>(4294967295.9), 4294967295u);
  EXPECT_EQ(checkedTruncate<int64_t>(-0x1p63), INT64_MIN);
  for (double value : {0x1p64, -1.0, nan}) EXPECT_RAISE(err::outOfRange, checkedTruncate<uint64_t>(value));
  EXPECT_RAISE(err::outOfRange, checkedTruncate<int64_t>(0x1p63));
  EXPECT_RAISE(err::outOfRange, BXCheckedFloat(1e39));
}
