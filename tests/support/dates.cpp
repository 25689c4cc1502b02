/*
 * Checks reading, writing, comparing and moving dates, along with two kinds of span: plain
 * seconds, and calendar spans of years, months, days and smaller parts. The tests share a fixture
 * with two dates and one span, and mostly set dates from text and compare them as text. Results
 * can depend on the TZ variable of the process, so each test starts in UTC and picks another zone
 * where it needs one.
 */
#include <gtest/gtest.h>

#include <cstdlib>

#include "raises.h"
#include "support/error_codes.h"
#include "support/memory.h"
#include "support/time/clock.h"

using namespace tovk;

namespace {

struct Dates : testing::Test {
  BXDate date = BXDateNew(), other = BXDateNew();
  BXTimeSpan span = BXTimeSpanNew();

  // Texts without a zone are read as local time, so a fixed zone keeps the expected values the
  // same on every machine.
  void SetUp() override { zone("UTC0"); }
  void TearDown() override {
    BXDateDestroy(date);
    BXDateDestroy(other);
    BXTimeSpanDestroy(span);
    unsetenv("TZ");
    tzset();
  }

  static void zone(const char* name) {
    setenv("TZ", name, 1);
    // The C library takes up a changed TZ here; setting the variable alone need not reach later
    // conversions.
    tzset();
  }

  static std::string text(BXDate date, int16_t format = kBXDatePDF) {
    // The caller owns the returned characters, so they are held until the string has copied them.
    Owned<char> owned(BXDateGetTimeString(date, format));
    return owned.get();
  }
  std::string parsed(const char* string, int16_t format = kBXDatePDF) {
    // A raise becomes a nonzero code here, so rejected text can stand in the same table as
    // accepted text. Accepted dates are written in the PDF form whatever form they were read in.
    BXErrorCode code = attempt([&] { BXDateSetTimeFromString(date, string, format); });
    return code ? "no date" : text(date);
  }
  void set(BXDate which, const char* string) { BXDateSetTimeFromString(which, string, kBXDatePDF); }
};

// Missing parts take their lowest value, so "D:2005" is midnight on 1 January, but a day must
// exist in its month: 29 February passes for 2004 and fails for 2005. In form 4 the two-digit
// years 49 and 50 become 2049 and 1950. Form 5 drops a fraction of a second.
TEST_F(Dates, AreReadFromText) {
  struct Case {
    int16_t format;
    const char *text, *date;
  };
  for (const Case& c : {Case{1, "D:20050101120000+05'30'", "D:20050101120000+05'30'"},
                        {1, "D:20050101120000-05'30", "D:20050101120000-05'30'"}, /* no closing mark */
                        {1, "D:20050101120000+05", "D:20050101120000+05'00'"},
                        {1, "D:20050101120000-0530", "D:20050101120000-05'30'"}, /* no mark at all */
                        {1, "D:20050101120000+05 30", "no date"},
                        {1, "20050101120000Z", "D:20050101120000Z"},
                        {1, "D:20050101120000Z00'00'", "D:20050101120000Z"},
                        {1, "D:20050101120000Z'", "D:20050101120000Z"},
                        {1, "D:20050101120000Z+", "no date"},
                        {1, "D:2005", "D:20050101000000Z"},
                        {1, "D:2005Z", "D:20050101000000Z"},
                        {1, "D:20050301", "D:20050301000000Z"},
                        {1, "D:20051301", "no date"},
                        {1, "D:20050229", "no date"},
                        {1, "D:20040229", "D:20040229000000Z"},
                        {1, "D:200", "no date"},
                        {1, "", "no date"},
                        {2, "2005.01.02 03:04:05 Z", "D:20050102030405Z"},
                        {2, "2005.01.02 03:04:05 -01'00'", "D:20050102030405-01'00'"},
                        {3, "2005-01-02 03:04:05 Z", "no date"},
                        {4, "490102030405Z", "D:20490102030405Z"},
                        {4, "5001020304+0130", "D:19500102030400+01'30'"},
                        {5, "20050102030405.123Z", "D:20050102030405Z"},
                        {5, "2005010203.5Z", "no date"},
                        {5, "20050102030405+01", "no date"}}) {
    EXPECT_EQ(parsed(c.text, c.format), c.date) << c.text;
  }
}

TEST_F(Dates, AreWrittenInEveryForm) {
  set(date, "D:20050102030405-05'30'");
  EXPECT_EQ(text(date, kBXDateDots), "2005.01.02 03:04:05 -05'30'");
  EXPECT_EQ(text(date, kBXDateDashes), "2005-01-02 03:04:05 -05'30'");
  EXPECT_EQ(text(date, kBXDateUTCTime), "050102030405-0530");
  EXPECT_EQ(text(date, kBXDateGeneralizedTime), "20050102030405-0530");
  EXPECT_RAISE(err::badParameter, text(date, 6));
  BXTimeSpanSet(span, 100, 0); /* 13,600 years */
  BXDateAddTimeSpan(date, span);
  // The addition itself goes through. Writing raises, as the year is now beyond 15,000 and no
  // longer has four digits.
  EXPECT_RAISE(err::outOfRange, text(date));
}

TEST_F(Dates, WithoutAZoneAreLocal) {
  // In TZ a minus means east of Greenwich, so this is one hour ahead, and two in summer. Summer
  // time runs from the last Sunday of March to the last Sunday of October.
  zone("CET-1CEST,M3.5.0,M10.5.0/3");
  EXPECT_EQ(parsed("D:20050115120000"), "D:20050115120000+01'00'");
  EXPECT_EQ(parsed("D:20050715120000"), "D:20050715120000+02'00'");
  // On this day clocks jump from 02:00 to 03:00, so 02:30 does not exist; it is taken with the
  // winter offset.
  EXPECT_EQ(parsed("D:20050327023000"), "D:20050327023000+01'00'") << "in the hour left out";
}

TEST_F(Dates, FollowTheCalendar) {
  struct Case {
    int64_t seconds;
    int16_t year, month, date, hour, minute, second, day;
  };
  // Seconds count from the start of 1970, and weekdays from Sunday as 0. The two 1900 rows are one
  // day apart and go from 28 February to 1 March, since 1900 is no leap year.
  for (const Case& c : {Case{31536000, 1971, 1, 1, 0, 0, 0, 5},
                        {-1, 1969, 12, 31, 23, 59, 59, 3},
                        {-63158400, 1968, 1, 1, 0, 0, 0, 1},
                        {951782400, 2000, 2, 29, 0, 0, 0, 2},
                        {-2203977600, 1900, 2, 28, 0, 0, 0, 3},
                        {-2203891200, 1900, 3, 1, 0, 0, 0, 4},
                        {-62167219200, 0, 1, 1, 0, 0, 0, 6}}) {
    BXDateClear(date);
    // The span takes a signed upper and an unsigned lower half: -1 is passed as -1 and 0xFFFFFFFF.
    BXTimeSpanSet(span, static_cast<int32_t>(c.seconds >> 32), static_cast<uint32_t>(c.seconds));
    BXDateAddTimeSpan(date, span);
    BXTimeRec r = BXDateGetUTCTime(date);
    EXPECT_EQ(std::tie(r.year, r.month, r.date, r.hour, r.minute, r.second, r.day),
              std::tie(c.year, c.month, c.date, c.hour, c.minute, c.second, c.day))
        << c.seconds;
    // The record must lead back to the same moment.
    BXDateSetTimeFromRec(other, &r);
    EXPECT_EQ(BXDateCompare(date, other), 0) << c.seconds;
  }
  BXTimeRec wrong = {2005, 2, 29};
  EXPECT_RAISE(err::badParameter, BXDateSetTimeFromRec(date, &wrong));
}

TEST_F(Dates, MoveByCalendarSpans) {
  struct Case {
    const char* from;
    int sign;
    BXCalendarTimeSpan span;
    const char* to;
  };
  // Years and months move first, and a day the new month lacks runs over: 31 January plus a month
  // is 31 February, hence 3 March. In the fourth row 14 months give 1 March 2006, 400 days 5 April
  // 2007, and 25 hours, 90 minutes and 60 seconds 02:31 on the 6th. Going back 3000 years stops at
  // year 0.
  for (const Case& c : {Case{"D:20050131Z", 1, {0, 1}, "D:20050303000000Z"},
                        {"D:20040229Z", 1, {1}, "D:20050301000000Z"},
                        {"D:20051231235959Z", 1, {0, 0, 0, 0, 0, 1}, "D:20060101000000Z"},
                        {"D:20050101Z", 1, {0, 14, 400, 25, 90, 60}, "D:20070406023100Z"},
                        {"D:20050115Z", -1, {0, 1}, "D:20041215000000Z"},
                        {"D:20050331Z", -1, {0, 1}, "D:20050303000000Z"},
                        {"D:20050101Z", -1, {0, 0, 0, 0, 0, 1}, "D:20041231235959Z"},
                        {"D:20050301Z", -1, {3000}, "D:00000301000000Z"}}) {
    set(date, c.from);
    (c.sign > 0 ? BXDateAddCalendarTimeSpan : BXDateSubtractCalendarTimeSpan)(date, &c.span);
    EXPECT_EQ(text(date), c.to) << c.from;
  }
}

TEST_F(Dates, DifferInMonthsAndTheRest) {
  struct Case {
    const char *a, *b;
    std::array<uint32_t, 6> parts;
  };
  // Whole months are counted from the earlier date, then the rest. From 20 January 12:00 one month
  // reaches 20 February 12:00, and 22 days and 22 hours remain until 15 March 10:00.
  for (const Case& c : {Case{"D:20050315100000Z", "D:20050120120000Z", {0, 1, 22, 22, 0, 0}},
                        {"D:20050301Z", "D:20050131Z", {0, 0, 29, 0, 0, 0}}, /* not a month and -2 days */
                        {"D:20060301000001Z", "D:20040229Z", {2, 0, 0, 0, 0, 1}}}) {
    // The difference has no sign, so both orders must give the same parts.
    for (bool swap : {false, true}) {
      set(swap ? other : date, c.a);
      set(swap ? date : other, c.b);
      BXCalendarTimeSpan d;
      BXDateCalendarDiff(date, other, &d);
      EXPECT_EQ((std::array{d.years, d.months, d.days, d.hours, d.minutes, d.seconds}), c.parts) << c.a;
    }
  }
  BXCalendarTimeSpan month = {0, 1}, days = {0, 0, 30};
  set(date, "D:20050201Z");
  // From 1 February 2005 a month is 28 days and shorter than 30. Without a base it is January
  // 1970, with 31 days, and longer.
  EXPECT_EQ(BXCalendarTimeSpanCompare(&month, &days, date), -1);
  EXPECT_EQ(BXCalendarTimeSpanCompare(&month, &days, nullptr), 1);
}

TEST_F(Dates, CalendarSpansAddUpFromWhereTheyBegin) {
  const BXCalendarTimeSpan month = {0, 1}, days = {0, 0, 30};
  struct Case {
    const char* base;                        /* null: the start of 1970 */
    std::array<uint32_t, 3> sum, difference; /* years, months and days */
  };
  // With no base, a month leads to 1 February 1970 and 30 more days to 3 March, which is two
  // months and two days from the start. The difference compares both ends instead: 31 days against
  // 30.
  for (const Case& c : {Case{nullptr, {0, 2, 2}, {0, 0, 1}},
                        {"D:20050201Z", {0, 1, 30}, {0, 0, 2}},
                        {"D:20041201Z", {0, 1, 30}, {0, 0, 1}}}) {
    if (c.base) set(date, c.base);
    BXCalendarTimeSpan sum, difference;
    BXCalendarTimeSpanAddWithBase(&month, &days, c.base ? date : nullptr, &sum);
    BXCalendarTimeSpanDiff(&month, &days, c.base ? date : nullptr, &difference);
    EXPECT_EQ((std::array{sum.years, sum.months, sum.days}), c.sum);
    EXPECT_EQ((std::array{difference.years, difference.months, difference.days}), c.difference);
  }
}

/* A record holds its zone in half hours. */
TEST_F(Dates, ARecordOfAnyZoneNamesTheSameTime) {
  // These offsets are no multiple of 30 minutes, so the record cannot hold them exactly, yet it
  // must still name the same moment.
  for (const char* name : {"XYZ-5:45", "XYZ8:45", "XYZ-12:45"}) {
    zone(name);
    BXDateSetToCurrentLocalTime(date);
    BXTimeRec record = BXDateGetLocalTime(date);
    BXDateSetTimeFromRec(other, &record);
    EXPECT_EQ(BXDateCompare(date, other), 0) << name;
    // 86400 seconds are one day, so the record stands for 2 January 1970, 00:00 UTC, in local
    // terms.
    ASSERT_TRUE(BXSecsToLocalTimeRec(86400, &record));
    BXDateSetTimeFromRec(other, &record);
    set(date, "D:19700102000000Z");
    EXPECT_EQ(BXDateCompare(date, other), 0) << name;
  }
}

TEST_F(Dates, CanBeTheCurrentTime) {
  zone("XYZ-5:30");
  const int64_t before = currentSeconds();
  BXDateSetToCurrentLocalTime(date);
  BXDateSetToCurrentUTCTime(other);
  // The UTC date was set second, so the difference is not negative, and it cannot exceed the time
  // passed since `before`.
  BXDateExactDiff(other, date, span);
  EXPECT_GE(BXTimeSpanGetBXInt32(span, nullptr), 0);
  EXPECT_LE(BXTimeSpanGetBXInt32(span, nullptr), currentSeconds() - before);
  // 5:30 ahead of UTC is 11 half hours.
  EXPECT_EQ(BXDateGetLocalTime(date).gmtOffset, 11);
  EXPECT_EQ(BXDateGetLocalTime(other).gmtOffset, 0);

  set(date, "D:20050101200000Z");
  // Only the zone changes, not the moment: 20:00 UTC is 01:30 the next day at +05'30'.
  BXDateSetLocalTimeOffset(date);
  EXPECT_EQ(text(date), "D:20050102013000+05'30'");
}

TEST_F(Dates, SpansAreNumbersOfSeconds) {
  BXTimeSpanSetFromString(span, "-120");
  EXPECT_EQ(BXTimeSpanGetBXInt32(span, nullptr), -120);
  EXPECT_RAISE(err::badParameter, BXTimeSpanSetFromString(span, "12a"));
  // 7 is neither true nor false, so it shows whether the flag was written at all.
  BXBool overflow = 7;
  // -1 times 2^32 plus 2^31 is -2^31, which just fits. Negated it is 2^31, which does not: the
  // result is 0 and the flag is set.
  BXTimeSpanSet(span, -1, 0x80000000);
  EXPECT_EQ(BXTimeSpanGetBXInt32(span, &overflow), INT32_MIN);
  EXPECT_EQ(overflow, 7);
  BXTimeSpanNegate(span);
  EXPECT_EQ(BXTimeSpanGetBXInt32(span, &overflow), 0);
  EXPECT_EQ(overflow, 1);

  /* In each of these the result is also an operand. */
  BXTimeSpanSetFromBXInt32(span, -7);
  const BXTimeSpan copy = BXTimeSpanDup(span);
  BXTimeSpanAdd(copy, span, span);
  EXPECT_EQ(BXTimeSpanGetBXInt32(span, nullptr), -14);
  EXPECT_EQ(BXTimeSpanCompare(span, copy), -1);
  BXTimeSpanDiff(copy, span, span);
  EXPECT_EQ(BXTimeSpanGetBXInt32(span, nullptr), 7);
  BXTimeSpanCopy(copy, span);
  EXPECT_EQ(BXTimeSpanCompare(span, copy), 0);
  BXTimeSpanDestroy(copy);

  set(date, "D:20050101Z");
  // The copy went from the first argument to the second, so the span is -7 again and subtracting
  // it moves the date forward.
  BXDateSubtractTimeSpan(date, span);
  EXPECT_EQ(text(date), "D:20050101000007Z");
}

}  // namespace
