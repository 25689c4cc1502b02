/* The number that makes a name unique, as in intro.003 or Chapter+2. */
#pragma once

#include <cstdint>

namespace tovk {

/* Returns a number >= `first` for which `isTaken` is false. The first 16 candidates are tried in turn;
 * beyond them the search is exponential, and may skip free numbers. With a linear search, inserting the
 * same file n times would take time quadratic in n. */
template <class IsTaken>
int64_t findFreeNumber(int64_t first, IsTaken&& isTaken) {
  constexpr int64_t triedOneByOne = 16;
  int64_t free = first;
  for (; free < first + triedOneByOne; ++free)
    if (!isTaken(free)) return free;
  int64_t taken = free - 1;
  for (int64_t step = 1; isTaken(free); step = step < INT32_MAX ? 2 * step : step) {
    taken = free;
    free += step;
  }
  while (free - taken > 1) {
    const int64_t middle = taken + (free - taken) / 2;
    (isTaken(middle) ? taken : free) = middle;
  }
  return free;
}

}  // namespace tovk
