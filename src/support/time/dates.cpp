/* Dates are instants: seconds since the start of 1970, with the zone in which they were given. Calendar
 * fields are worked out when they are needed, in the Gregorian calendar extended both ways, without leap
 * seconds. */
#include <algorithm>
#include <array>
#include <cstdlib>
#include <string_view>

#include "support/memory.h"
#include "support/strings.h"
#include "support/time/clock.h"

// The instant alone decides comparisons and differences. The offset matters only when the date is
// shown as local time or text.
struct BXDateRec : tovk::BXAlloc {
  int64_t seconds = 0;
  int32_t offset = 0; /* minutes east of UTC */
};

// A length of time with a sign; it is negative when it leads backward.
struct BXTimeSpanRec : tovk::BXAlloc {
  int64_t seconds = 0;
};

namespace tovk {
namespace {

constexpr int64_t minuteLength = 60, hourLength = 3600, dayLength = 86400;

/* A date and time of the calendar. Months and days count from 0. */
struct Fields {
  int64_t year = 0;
  int64_t month = 0, day = 0, hour = 0, minute = 0, second = 0;
};

// Adds in unsigned arithmetic, because signed overflow is undefined. A sum out of range wraps
// around instead.
int64_t wrappingAdd(int64_t a, int64_t b) {
  return static_cast<int64_t>(static_cast<uint64_t>(a) + static_cast<uint64_t>(b));
}
int64_t wrappingSub(int64_t a, int64_t b) {
  return static_cast<int64_t>(static_cast<uint64_t>(a) - static_cast<uint64_t>(b));
}

/* Division and remainder that round toward minus infinity. */
int64_t floorDiv(int64_t a, int64_t b) { return a / b - (a % b < 0); }
// The divisor must be positive. For example, floorMod(-1, 12) is 11 and floorDiv(-1, 12) is -1, so
// month -1 means December of the year before.
int64_t floorMod(int64_t a, int64_t b) { return a - floorDiv(a, b) * b; }

/* The days in an era of 400 years, after which the calendar repeats, and the days from 1 March of the year
 * 0 to 1970. Years are counted from March here, so that the leap day comes last. */
constexpr int64_t eraDays = 146097, daysTo1970 = 719468;

/* Days from the start of 1970 to the first of a month. */
int64_t daysToMonth(int64_t year, int64_t month) {
  // March gives 0, January 10 and February 11.
  int64_t fromMarch = floorMod(month - 2, 12);
  // Months outside 0 to 11 carry into the year. January and February belong to the March-based
  // year that began in the year before, hence the 1 taken off.
  year += floorDiv(month, 12) - (fromMarch >= 10);
  int64_t ofEra = floorMod(year, 400);
  // Gives the days before a month of the March-based year: 31 for April (1), 61 for May (2), 306
  // for January (10). It works because the month lengths from March repeat every five months, with
  // 153 days in all.
  int64_t ofYear = (153 * fromMarch + 2) / 5;
  // January 1970 becomes year 1969 with fromMarch 10: 4 * 146097 + 369 * 365 + 92 - 3 + 306 is
  // 719468, and taking off daysTo1970 leaves 0.
  return floorDiv(year, 400) * eraDays + ofEra * 365 + ofEra / 4 - ofEra / 100 + ofYear - daysTo1970;
}

// Month 11 works too, since daysToMonth carries month 12 into January of the next year.
int64_t monthLength(int64_t year, int64_t month) {
  return daysToMonth(year, month + 1) - daysToMonth(year, month);
}

/* Converts calendar fields to seconds since 1970. A field beyond its range carries into the next larger
 * unit. */
int64_t secondsOf(const Fields& f) {
  // The day counts from 0, so day 31 of January 1970 is 1 February. The number of days is made
  // unsigned so that the product below wraps for far years rather than overflowing.
  uint64_t days = static_cast<uint64_t>(daysToMonth(f.year, f.month) + f.day);
  return wrappingAdd(static_cast<int64_t>(days * dayLength),
                     f.hour * hourLength + f.minute * minuteLength + f.second);
}

// The inverse of secondsOf, for instants before 1970 as well, since all divisions that can meet a
// negative number round down.
Fields fieldsOf(int64_t seconds) {
  int64_t days = floorDiv(seconds, dayLength) + daysTo1970;
  int64_t ofDay = floorMod(seconds, dayLength);
  int64_t ofEra = floorMod(days, eraDays);
  // Takes out the leap days so that each year counts 365 days. The last term is for the final day
  // of an era: 146096 - 100 + 4 - 1 is 145999, which gives year 399; without it the result would
  // be 400.
  int64_t year = (ofEra - ofEra / 1460 + ofEra / 36524 - ofEra / 146096) / 365;
  int64_t ofYear = ofEra - (365 * year + year / 4 - year / 100);
  // Undoes the month formula of daysToMonth: day 306 of the March-based year gives 10, which is
  // January.
  int64_t fromMarch = (5 * ofYear + 2) / 153;
  int64_t month = (fromMarch + 2) % 12;
  // January and February lie in the calendar year after the one in which their March-based year
  // began.
  year += floorDiv(days, eraDays) * 400 + (month < 2);
  return {year,      month, ofYear - (153 * fromMarch + 2) / 5, ofDay / hourLength, ofDay / minuteLength % 60,
          ofDay % 60};
}

// Shifts the instant by its offset and splits it as if it were UTC.
Fields localFields(const BXDateRec& date) {
  return fieldsOf(wrappingAdd(date.seconds, date.offset * minuteLength));
}

// `seconds` must be the same shifted instant from which `f` was made, or the day of the week will
// not fit the date.
BXTimeRec recordOf(const Fields& f, int64_t seconds, int32_t offset) {
  auto word = [](int64_t value) { return checkedCast<int16_t>(value); };
  // Sunday is 0. Day 0 gives 4, and day -1, 31 December 1969, gives 3.
  int64_t weekDay = floorMod(floorDiv(seconds, dayLength) + 4, 7); /* 1970 began on a Thursday */
  return {word(f.year),  word(f.month + 1), word(f.day + 1), word(f.hour), word(f.minute), word(f.second), 0,
          word(weekDay), word(offset / 30)};
}

// Comparing avoids the overflow that a subtraction could have.
int32_t compare(int64_t a, int64_t b) { return (a > b) - (a < b); }

/* ---- Calendar spans ---- */

int64_t timePart(const BXCalendarTimeSpan& span) {
  return span.days * dayLength + span.hours * hourLength + span.minutes * minuteLength + span.seconds;
}

// A day that the new month lacks carries over: 31 January plus one month is 3 March, or 2 March in
// a leap year.
int64_t addMonths(int64_t seconds, int64_t months) {
  Fields fields = fieldsOf(seconds);
  fields.month += months;
  return secondsOf(fields);
}

// Months go first, then days and time, and the order matters: in a common year, 31 January plus
// one month and one day is 4 March, while the day first would give 1 March.
int64_t add(int64_t seconds, const BXCalendarTimeSpan& span) {
  return wrappingAdd(addMonths(seconds, int64_t{span.years} * 12 + span.months), timePart(span));
}

/* Subtracts a calendar span. Its years and months do not take the date below the year 0. */
int64_t subtract(int64_t seconds, const BXCalendarTimeSpan& span) {
  Fields fields = fieldsOf(seconds);
  // The lowest year allowed: 0, or the date's own year if that is already below 0.
  int64_t first = std::min<int64_t>(fields.year, 0);
  fields.year = std::max(fields.year - span.years - span.months / 12, first);
  // A negative month is left for secondsOf to carry: January 2000 less one month has month -1,
  // which is December 1999.
  fields.month -= span.months % 12;
  // In the lowest year there is no earlier year to borrow from, so the month wraps within it:
  // March less five months becomes October of the same year.
  if (fields.month < 0 && fields.year == first) fields.month += 12;
  return wrappingSub(secondsOf(fields), timePart(span));
}

/* Returns the span that leads from the earlier instant to the later: as many whole months as fit, then
 * days and time. */
BXCalendarTimeSpan difference(int64_t a, int64_t b) {
  // The order of the arguments does not matter, and the result has no sign. The two names refer to
  // the parameters themselves, which live as long as the function runs.
  auto [earlier, later] = std::minmax(a, b);
  Fields from = fieldsOf(earlier), to = fieldsOf(later);
  // The month numbers alone can give too many, so the loop steps back until the months fit,
  // sometimes more than once. From 31 January to 1 March of a common year it starts at 2, but one
  // month already leads to 3 March, so the result is 0 months and 29 days.
  int64_t months = (to.year - from.year) * 12 + to.month - from.month;
  while (addMonths(earlier, months) > later) --months;
  int64_t rest = later - addMonths(earlier, months);
  // A count too large for its field is held at the greatest value instead of wrapping.
  auto count = [](int64_t value) { return static_cast<uint32_t>(std::min<int64_t>(value, UINT32_MAX)); };
  return {count(months / 12),
          count(months % 12),
          count(rest / dayLength),
          count(rest / hourLength % 24),
          count(rest / minuteLength % 60),
          count(rest % 60)};
}

/* ---- Dates as text ---- */

/* How a date is written. `styles` is indexed by the kBXDate format. */
struct Style {
  const char* fields; /* the printf format of year, month, day, hour, minute and second */
  const char* zone;   /* the printf format of the zone's sign, hours and minutes */
};
// The format number is the index, so the order here must follow the kBXDate constants. The first
// entry has null formats and must not be printed with.
constexpr Style styles[] = {{},
                            {"D:%04d%02d%02d%02d%02d%02d", "%c%02d'%02d'"},
                            {"%04d.%02d.%02d %02d:%02d:%02d ", "%c%02d'%02d'"},
                            {"%04d-%02d-%02d %02d:%02d:%02d ", "%c%02d'%02d'"},
                            {"%02d%02d%02d%02d%02d%02d", "%c%02d%02d"},
                            {"%04d%02d%02d%02d%02d%02d", "%c%02d%02d"}};

/* Consumes a text from the front. A call that does not match consumes nothing. */
class DateReader {
 public:
  // The reader keeps only a view, so the text must outlive it.
  explicit DateReader(std::string_view text) : text_(text) {}

  bool atEnd() const { return text_.empty(); }
  // The test for the end comes first, since an empty view has no first character to read.
  bool atDigit() const { return !atEnd() && BXisdigit(text_[0]); }
  // An empty token matches without consuming anything, which readZone relies on when it has no
  // mark.
  bool skip(std::string_view token) {
    if (!text_.starts_with(token)) return false;
    text_.remove_prefix(token.size());
    return true;
  }
  void skipDigits() {
    while (atDigit()) text_.remove_prefix(1);
  }
  /* Reads exactly `digits` digits, whose number must lie from `least` to `most`. Sets `value` to the
   * number minus `least`. */
  bool number(size_t digits, int64_t least, int64_t most, int64_t& value) {
    // Nothing is consumed or stored until all digits and the range have been checked. With limits
    // 1 and 12, "03" sets `value` to 2, while "13" leaves both text and value as they were.
    int64_t read = 0;
    if (text_.size() < digits) return false;
    for (char c : text_.substr(0, digits)) {
      if (!BXisdigit(c)) return false;
      read = read * 10 + (c - '0');
    }
    if (read < least || read > most) return false;
    text_.remove_prefix(digits);
    value = read - least;
    return true;
  }

 private:
  std::string_view text_;
};

bool readMonth(DateReader& in, Fields& f) { return in.number(2, 1, 12, f.month); }
// The limit depends on the year and month, so both must have been read before: 29 February passes
// in 2024 but not in 2023.
bool readDay(DateReader& in, Fields& f) { return in.number(2, 1, monthLength(f.year, f.month), f.day); }
bool readHour(DateReader& in, Fields& f) { return in.number(2, 0, 23, f.hour); }
bool readMinute(DateReader& in, Fields& f) { return in.number(2, 0, 59, f.minute); }
bool readSecond(DateReader& in, Fields& f) { return in.number(2, 0, 59, f.second); }

/* Reads a time zone: sign, hours, `mark`, minutes. If `mark` is not empty, it may be missing, as in "+0530",
 * and the text may also end after the hours or the mark. */
bool readZone(DateReader& in, std::string_view mark, int32_t& offset) {
  bool west = in.skip("-");
  if (!west && !in.skip("+")) return false;
  int64_t hours = 0, minutes = 0;
  if (!in.number(2, 0, 23, hours)) return false;
  // The result does not matter, because the mark may be missing.
  in.skip(mark);
  bool complete = in.number(2, 0, 59, minutes);
  // With a mark, "+05" and "+05'" are complete and mean zero minutes, but "+05'3" is refused.
  // Without one, the minutes are required.
  if (!complete && (mark.empty() || !in.atEnd())) return false;
  // The sign applies to hours and minutes together: "-0330" gives -210. What follows the minutes,
  // such as a closing apostrophe, is left unread.
  offset = static_cast<int32_t>(hours * 60 + minutes) * (west ? -1 : 1);
  return true;
}

// Local time is ahead of UTC by the offset, so 12:00 at offset 330 is stored as 06:30 UTC.
BXDateRec inZone(const Fields& fields, int32_t offset) {
  BXDateRec date;
  date.seconds = secondsOf(fields) - offset * minuteLength;
  date.offset = offset;
  return date;
}

/* Takes the fields as local time of this computer, with the zone offset that was in force then. */
BXDateRec inLocalTime(const Fields& fields) {
  // The fields are first read as UTC to find a nearby offset, which then gives the instant for the
  // second look-up. Suppose a zone goes from 60 to 120 minutes at 01:00 UTC: for 01:30 local time
  // the first look-up gives 120, and the second, at 23:30 UTC, corrects it to 60.
  int64_t near = secondsOf(fields);
  return inZone(fields, localOffsetAt(near - localOffsetAt(near) * minuteLength));
}

bool readPDFDate(DateReader in, BXDateRec& date) {
  Fields f;
  in.skip("D:");
  if (!in.number(4, 0, 9999, f.year)) return false;
  // Every field after the year may be missing and then keeps its lowest value, so "D:2004" is
  // midnight on 1 January 2004. Reading stops at the first field that does not match; the rest
  // must be a zone, so a month of 13 is refused below.
  for (auto read : {readMonth, readDay, readHour, readMinute, readSecond}) {
    if (!read(in, f)) break;
  }
  int32_t offset = 0;
  // Without a zone, the fields count as this computer's local time.
  if (in.atEnd()) {
    date = inLocalTime(f);
    return true;
  }
  /* Some programs end a date in UTC with "Z'". */
  if (in.skip("Z") ? !in.atEnd() && !in.skip("00") && !in.skip("'") : !readZone(in, "'", offset))
    return false;
  date = inZone(f, offset);
  return true;
}

bool readDisplayDate(DateReader in, BXDateRec& date) {
  Fields f;
  // The parts are read in order and the first mismatch ends the chain. The space after the seconds
  // is required, as the written style has it.
  bool complete = in.number(4, 0, 9999, f.year) && in.skip(".") && readMonth(in, f) && in.skip(".") &&
                  readDay(in, f) && in.skip(" ") && readHour(in, f) && in.skip(":") && readMinute(in, f) &&
                  in.skip(":") && readSecond(in, f) && in.skip(" ");
  if (!complete) return false;
  int32_t offset = 0;
  // The zone is optional here. If it cannot be read, the offset stays 0, which also covers the "Z"
  // that BXDateGetTimeString writes for UTC.
  readZone(in, "'", offset);
  date = inZone(f, offset);
  return true;
}

bool readASN1Date(DateReader in, size_t yearDigits, BXDateRec& date) {
  Fields f;
  if (!in.number(yearDigits, 0, 9999, f.year)) return false;
  // 49 becomes 2049 and 50 becomes 1950. This must come before the day is read, because the length
  // of February depends on the full year.
  if (yearDigits == 2) f.year += f.year < 50 ? 2000 : 1900;
  if (!readMonth(in, f) || !readDay(in, f) || !readHour(in, f)) return false;
  // Minutes and seconds may be missing, but once a digit follows, they must be valid.
  if (in.atDigit()) {
    if (!readMinute(in, f)) return false;
    if (in.atDigit()) {
      if (!readSecond(in, f)) return false;
      // A fraction of a second is dropped, so 12.75 seconds count as 12.
      if (in.skip(".") || in.skip(",")) in.skipDigits();
    }
  }
  int32_t offset = 0;
  if (in.atEnd()) {
    date = inLocalTime(f);
    return true;
  }
  // "Z" must end the text. The empty mark makes readZone insist on four digits.
  if (in.skip("Z") ? !in.atEnd() : !readZone(in, "", offset)) return false;
  date = inZone(f, offset);
  return true;
}

bool readDate(std::string_view text, int16_t format, BXDateRec& date) {
  DateReader in(text);
  switch (format) {
    case kBXDatePDF: return readPDFDate(in, date);
    case kBXDateDots: return readDisplayDate(in, date);
    case kBXDateUTCTime: return readASN1Date(in, 2, date);
    case kBXDateGeneralizedTime: return readASN1Date(in, 4, date);
    // The hyphenated style can be written but has no reader, so it fails here like an unknown
    // format.
    default: return false;
  }
}

}  // namespace
}  // namespace tovk

using namespace tovk;

/* ---- Dates ---- */

BXDate BXDateNew() {
  // A new date is the start of 1970 in UTC. The caller owns it and releases it with BXDateDestroy.
  return edge([] { return new BXDateRec; });
}
BXDate BXDateDup(BXDate date) {
  return edge([&] { return new BXDateRec(required(date)); });
}
void BXDateDestroy(BXDate date) { delete date; }
// Copies the zone along with the instant. Note that the source comes first.
void BXDateCopy(BXDate source, BXDate destination) {
  edge([&] { required(destination) = required(source); });
}
void BXDateClear(BXDate date) {
  edge([&] { required(date) = {}; });
}

// Clearing also sets the offset back to 0, which makes the date one in UTC.
void BXDateSetToCurrentUTCTime(BXDate date) {
  BXDateClear(date);
  date->seconds = currentSeconds();
}

void BXDateSetToCurrentLocalTime(BXDate date) {
  // The instant must be set first, since the offset is looked up for it.
  BXDateSetToCurrentUTCTime(date);
  BXDateSetLocalTimeOffset(date);
}

// Uses the offset in force at the date's own instant, not today's, so a summer date gets summer
// time. The instant stays the same.
void BXDateSetLocalTimeOffset(BXDate date) {
  edge([&] { date->offset = localOffsetAt(required(date).seconds); });
}

void BXDateSetTimeFromRec(BXDate date, const BXTimeRec* record) {
  constexpr int16_t noZone = -48;
  edge([&] {
    require(date && record);
    auto within = [](int64_t value, int64_t least, int64_t most) { return least <= value && value <= most; };
    // The month is checked first, so that monthLength is asked only about a real month.
    require(within(record->month, 1, 12) &&
            within(record->date, 1, monthLength(record->year, record->month - 1)) &&
            within(record->hour, 0, 23) && within(record->minute, 0, 59) && within(record->second, 0, 59));
    // A record without a zone leaves the date's offset alone, and its fields are taken as UTC.
    // Otherwise a zone of 11 half hours sets the offset to 330 minutes.
    if (record->gmtOffset != noZone) date->offset = record->gmtOffset * 30;
    int32_t offset = record->gmtOffset == noZone ? 0 : date->offset;
    Fields fields = {record->year, record->month - 1, record->date - 1,
                     record->hour, record->minute,    record->second};
    date->seconds = secondsOf(fields) - offset * minuteLength;
  });
}

BXTimeRec BXDateGetUTCTime(BXDate date) {
  return edge([&] {
    const int64_t seconds = required(date).seconds;
    return recordOf(fieldsOf(seconds), seconds, 0);
  });
}

BXTimeRec BXDateGetLocalTime(BXDate date) {
  return edge([&] {
    require(date);
    // An offset of 345 becomes 330, and the fields are worked out with that value, so that
    // BXDateSetTimeFromRec gets the same instant back from the record.
    const int32_t offset = date->offset / 30 * 30; /* a record holds its zone in half hours */
    const int64_t local = wrappingAdd(date->seconds, offset * minuteLength);
    return recordOf(fieldsOf(local), local, offset);
  });
}

void BXDateSetTimeFromString(BXDate date, const char* text, int16_t format) {
  edge([&] {
    BXDateRec read;
    bool good = readDate(viewOf(text), format, read);
    // This comes before the check of `good`, so a text that cannot be read leaves the date
    // cleared, not with its old value.
    required(date) = good ? read : BXDateRec{};
    require(good);
  });
}

char* BXDateGetTimeString(BXDate date, int16_t format) {
  return edge([&] {
    // Keeps the index within `styles` and away from its empty first entry.
    require(format >= kBXDatePDF && format <= kBXDateGeneralizedTime);
    const Style& style = styles[format];
    Fields f = localFields(required(date));
    require(f.year >= 0 && f.year <= 9999, err::outOfRange); /* the formats have four digits */
    // Only the last two digits are written; readASN1Date restores the century for 1950 to 2049.
    if (format == kBXDateUTCTime) f.year %= 100;
    auto number = [](int64_t value) { return static_cast<int>(value); };
    char text[64];
    int length = BXsnprintf(text, sizeof text, style.fields, number(f.year), number(f.month + 1),
                            number(f.day + 1), number(f.hour), number(f.minute), number(f.second));
    // The zone is written over the terminator of the fields. The longest text has 20 characters of
    // fields and 7 of zone, well within the buffer.
    char* zone = text + length;
    size_t room = sizeof text - static_cast<size_t>(length);
    // The sign is printed on its own, so -210 must become 210 to give "-03'30'".
    int minutes = std::abs(date->offset);
    if (minutes == 0) {
      BXsnprintf(zone, room, "Z");
    } else {
      BXsnprintf(zone, room, style.zone, date->offset < 0 ? '-' : '+', minutes / 60, minutes % 60);
    }
    return BXstrdupOrRaise(text);
  });
}

int32_t BXDateCompare(BXDate a, BXDate b) {
  return edge([&] { return compare(required(a).seconds, required(b).seconds); });
}
// The result is `a` minus `b`, negative if `a` is the earlier.
void BXDateExactDiff(BXDate a, BXDate b, BXTimeSpan result) {
  edge([&] { required(result).seconds = wrappingSub(required(a).seconds, required(b).seconds); });
}
void BXDateCalendarDiff(BXDate a, BXDate b, BXCalendarTimeSpan* result) {
  edge([&] { required(result) = difference(required(a).seconds, required(b).seconds); });
}
void BXDateAddTimeSpan(BXDate date, BXTimeSpan span) {
  edge([&] { date->seconds = wrappingAdd(required(date).seconds, required(span).seconds); });
}
void BXDateSubtractTimeSpan(BXDate date, BXTimeSpan span) {
  edge([&] { date->seconds = wrappingSub(required(date).seconds, required(span).seconds); });
}
// Months are counted on the UTC calendar; the date's offset plays no part and is kept.
void BXDateAddCalendarTimeSpan(BXDate date, const BXCalendarTimeSpan* span) {
  edge([&] { date->seconds = add(required(date).seconds, required(span)); });
}
void BXDateSubtractCalendarTimeSpan(BXDate date, const BXCalendarTimeSpan* span) {
  edge([&] { date->seconds = subtract(required(date).seconds, required(span)); });
}

/* ---- Spans in seconds ---- */

BXTimeSpan BXTimeSpanNew() {
  return edge([] { return new BXTimeSpanRec; });
}
BXTimeSpan BXTimeSpanDup(BXTimeSpan span) {
  return edge([&] { return new BXTimeSpanRec(required(span)); });
}
void BXTimeSpanDestroy(BXTimeSpan span) { delete span; }
void BXTimeSpanCopy(BXTimeSpan source, BXTimeSpan destination) {
  edge([&] { required(destination) = required(source); });
}
void BXTimeSpanSet(BXTimeSpan span, int32_t high, uint32_t low) {
  // Multiplying carries the sign of `high`: -1 with a `low` of 4294967295 gives -1.
  edge([&] { required(span).seconds = int64_t{high} * (int64_t{1} << 32) + low; });
}
void BXTimeSpanSetFromBXInt32(BXTimeSpan span, int32_t seconds) {
  edge([&] { required(span).seconds = seconds; });
}

void BXTimeSpanSetFromString(BXTimeSpan span, const char* text) {
  edge([&] {
    std::string_view digits = viewOf(text);
    // Only a minus sign may precede the digits. A text without digits gives 0.
    bool negative = digits.starts_with('-');
    if (negative) digits.remove_prefix(1);
    uint64_t value = 0;
    for (char c : digits) {
      require(BXisdigit(c));
      value = value * 10 + static_cast<uint64_t>(c - '0');
    }
    // Negating the unsigned value reaches the lowest 64-bit number without overflow.
    required(span).seconds = static_cast<int64_t>(negative ? 0 - value : value);
  });
}

int32_t BXTimeSpanGetBXInt32(BXTimeSpan span, BXBool* overflow) {
  return edge([&] {
    if (std::in_range<int32_t>(required(span).seconds)) return static_cast<int32_t>(span->seconds);
    // The flag is only ever set, so the caller must clear it beforehand. The result is then 0.
    if (overflow) *overflow = true;
    return 0;
  });
}

void BXTimeSpanAdd(BXTimeSpan a, BXTimeSpan b, BXTimeSpan result) {
  edge([&] { required(result).seconds = wrappingAdd(required(a).seconds, required(b).seconds); });
}
void BXTimeSpanDiff(BXTimeSpan a, BXTimeSpan b, BXTimeSpan result) {
  edge([&] { required(result).seconds = wrappingSub(required(a).seconds, required(b).seconds); });
}
int32_t BXTimeSpanCompare(BXTimeSpan a, BXTimeSpan b) {
  return edge([&] { return compare(required(a).seconds, required(b).seconds); });
}
void BXTimeSpanNegate(BXTimeSpan span) {
  edge([&] { span->seconds = wrappingSub(0, required(span).seconds); });
}

/* ---- Spans of the calendar ---- */

int32_t BXCalendarTimeSpanCompare(const BXCalendarTimeSpan* a, const BXCalendarTimeSpan* b, BXDate base) {
  // Spans have no fixed length, so they are compared from a base, or from 1970 if it is null. One
  // month exceeds 30 days from 1 January but not from 1 February.
  const int64_t start = base ? base->seconds : 0;
  return edge([&] { return compare(add(start, required(a)), add(start, required(b))); });
}

void BXCalendarTimeSpanAddWithBase(const BXCalendarTimeSpan* a, const BXCalendarTimeSpan* b, BXDate base,
                                   BXCalendarTimeSpan* result) {
  const int64_t start = base ? base->seconds : 0;
  // Measuring the sum from the start again normalizes it: 20 days plus 20 days from 1 January 1970
  // is 1 month and 9 days.
  edge([&] { required(result) = difference(add(add(start, required(a)), required(b)), start); });
}

void BXCalendarTimeSpanDiff(const BXCalendarTimeSpan* a, const BXCalendarTimeSpan* b, BXDate base,
                            BXCalendarTimeSpan* result) {
  const int64_t start = base ? base->seconds : 0;
  edge([&] { required(result) = difference(add(start, required(a)), add(start, required(b))); });
}
