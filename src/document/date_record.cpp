#include "document/date_record.h"

#include <chrono>

namespace tovk {

PDDateRec::PDDateRec(const BXTimeRec& time) {
  using namespace std::chrono;
  const sys_days firstOfMonth = (year{time.year} / January + months{time.month - 1}) / 1;
  const seconds sinceThen = days{time.date - 1} + hours{time.hour} +
                            minutes{time.minute - 30 * zoneOf(time)} + seconds{time.second};
  seconds_ = (firstOfMonth.time_since_epoch() + sinceThen).count();
}

}  // namespace tovk
