/*
 * Reads the system clocks and turns instants into calendar time of the machine's zone.
 * BXGetLocalTimeRec picks the instant, fixed in test mode, and BXSecsToLocalTimeRec fetches the
 * zone's offset, cuts it to half hours and splits the shifted instant into fields. Tick counts
 * come from a separate clock and are no dates.
 */
#include "support/time/clock.h"

#include <chrono>
#include <ctime>

#include "support/checked.h"
#include "support/thread_block.h"

namespace tovk {
namespace {

constexpr int64_t testMorning = 915181261; /* 1999-01-01 09:01:01 UTC */
constexpr int64_t secondsPerHalfHour = 1800;

bool systemTime(int64_t seconds, std::tm* fields) {
  std::time_t time = seconds;
  return localtime_r(&time, fields) != nullptr;
}

}  // namespace

int64_t currentSeconds() { return std::time(nullptr); }

// If the C library cannot convert the instant, the result is 0, the same as for UTC.
int32_t localOffsetAt(int64_t seconds) {
  std::tm fields;
  return systemTime(seconds, &fields) ? static_cast<int32_t>(fields.tm_gmtoff / 60) : 0;
}

/* A record holds its zone in half hours. In a zone between two of them, the fields are those of the record's
 * own zone. */
bool BXSecsToLocalTimeRec(int64_t seconds, BXTimeRec* record) {
  std::tm fields;
  if (!systemTime(seconds, &fields)) return false;
  // The division cuts toward zero: an offset of 20700 seconds (+5:45) gives 11, so the fields are
  // those of +5:30.
  const int64_t halfHours = fields.tm_gmtoff / secondsPerHalfHour;
  const std::time_t local = seconds + halfHours * secondsPerHalfHour;
  // Widening tm_year before adding 1900 keeps the sum from overflowing an int.
  if (!gmtime_r(&local, &fields) || !std::in_range<int16_t>(int64_t{fields.tm_year} + 1900)) return false;
  auto word = [](long value) { return static_cast<int16_t>(value); };
  *record = {word(fields.tm_year + 1900),
             word(fields.tm_mon + 1),
             word(fields.tm_mday),
             word(fields.tm_hour),
             word(fields.tm_min),
             word(fields.tm_sec),
             0,
             word(fields.tm_wday),
             word(halfHours)};
  return true;
}

BXBool BXGetLocalTimeRec(BXTimeRec* record) {
  return record && BXSecsToLocalTimeRec(BXGetTestMode() ? testMorning : currentSeconds(), record);
}

uint32_t BXTickCount() {
  using namespace std::chrono;
  // Cut to 32 bits, the count wraps about every 795 days.
  return static_cast<uint32_t>(duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count() /
                               16);
}

}  // namespace tovk

uint32_t BXSecs() { return static_cast<uint32_t>(tovk::currentSeconds()); }
