/* What the benchmarks share: a started library, and the time that a piece of work takes at best. */
#pragma once

#include <chrono>
#include <cstdio>
#include <cstdlib>

#include "support/errors.h"
#include "tovk/tovk.h"

struct StartedLibrary {
  StartedLibrary() {
    TOVKInitRec record = {};
    record.size = sizeof record;
    record.flags = kTOVKInitNoPlugIns;
    if (TOVKInit(&record)) std::exit(2);
  }
  ~StartedLibrary() { TOVKTerm(); }
};

/* The shortest of several runs, in seconds. */
template <class F>
double secondsFor(F work, int runs = 7) {
  double best = 1e9;
  for (int run = 0; run < runs; ++run) {
    auto start = std::chrono::steady_clock::now();
    work();
    double seconds = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    if (seconds < best) best = seconds;
  }
  return best;
}

/* Prints both speeds, and how much longer ours takes. */
inline void compare(const char* what, double amount, const char* unit, double ours, const char* other,
                    double theirs) {
  std::printf("%-28s %9.1f %s/s   %s %9.1f   %+6.1f %%\n", what, amount / ours, unit, other, amount / theirs,
              (ours / theirs - 1) * 100);
}
