/* Runs a decoder over the fuzzer's data, in a library that is started once. */
#pragma once

#include <cstdlib>

#include "support/streams/kinds.h"
#include "tovk/tovk.h"

inline void startLibrary() {
  static const bool started = [] {
    TOVKInitRec record = {};
    record.size = sizeof record;
    record.flags = kTOVKInitNoPlugIns;
    return TOVKInit(&record) == 0;
  }();
  if (!started) std::abort();
}

/* Errors are fine; crashes, hangs and endless memory are not. */
template <class MakeDecoder>
void decodeAll(const uint8_t* data, size_t size, MakeDecoder make) {
  startLibrary();
  tovk::ignoreErrors([&] { make(tovk::BXMemReadStmNew(data, size))->Skip(64 << 20); });
}
