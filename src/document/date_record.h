/* A date and time as a point in time, so that dates of different zones can be compared. */
#pragma once

#include "tovk/bx.h"

namespace tovk {

class PDDateRec {
 public:
  /* A date whose zone is not known counts as UTC. */
  explicit PDDateRec(const BXTimeRec& time);

  /* Seconds since the start of 1970, UTC; negative before. */
  int64_t GetTime() const { return seconds_; }
  bool IsLaterThan(const PDDateRec& other) const { return seconds_ > other.seconds_; }

 private:
  int64_t seconds_;
};

/* BXTimeRec::gmtOffset is at most this many half hours; a value beyond that means an unknown zone. */
inline constexpr int largestZoneOffset = 47;

/* The date's time zone in half hours east of UTC; 0 if the zone is unknown. */
inline int zoneOf(const BXTimeRec& time) {
  return time.gmtOffset >= -largestZoneOffset && time.gmtOffset <= largestZoneOffset ? time.gmtOffset : 0;
}

}  // namespace tovk
