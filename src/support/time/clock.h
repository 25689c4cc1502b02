/* The clock, the machine's time zone, and an owner for dates. */
#pragma once

#include <cstdint>
#include <memory>

#include "tovk/bx.h"

namespace tovk {

int64_t currentSeconds(); /* since the start of 1970, UTC */

/* The local time zone in minutes east of UTC, including daylight saving time: at `seconds` since 1970, or
 * now. */
int32_t localOffsetAt(int64_t seconds);
inline int32_t BXCurrentLocalOffset() { return localOffsetAt(currentSeconds()); }

/* Converts seconds since 1970 to the local calendar time. Returns false if the record cannot hold the year.
 */
bool BXSecsToLocalTimeRec(int64_t seconds, BXTimeRec* record);
/* The current local time; with kTOVKInitTestMode a fixed time in 1999. Plug-ins reach this through a
 * table, so it has C linkage. */
extern "C" BXBool BXGetLocalTimeRec(BXTimeRec* record);

/* Grows by one every 16 milliseconds, on the monotonic clock. */
uint32_t BXTickCount();

struct DateDestroyer {
  void operator()(BXDate date) const { BXDateDestroy(date); }
};
/* Owns a date. */
using DateHolder = std::unique_ptr<BXDateRec, DateDestroyer>;

}  // namespace tovk
