/* What all fuzz targets share: a library that is started once, and ways to cut up and decode the data. */
#pragma once

#include <cstdlib>
#include <string>
#include <string_view>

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

/* Takes the mark too, but does not return it. */
inline std::string_view takeUpTo(std::string_view& text, std::string_view mark) {
  const std::string_view taken = text.substr(0, text.find(mark));
  text.remove_prefix(std::min(text.size(), taken.size() + mark.size()));
  return taken;
}

/* The text of a stream object. */
inline std::string streamOf(std::string_view entries, std::string_view data) {
  return "<<" + std::string(entries) + "/Length " + std::to_string(data.size()) + ">>\nstream\n" +
         std::string(data) + "\nendstream";
}

/* Errors are fine; crashes, hangs and endless memory are not. */
template <class MakeDecoder>
void decodeAll(const uint8_t* data, size_t size, MakeDecoder make) {
  startLibrary();
  tovk::ignoreErrors([&] { make(tovk::BXMemReadStmNew(data, size))->Skip(64 << 20); });
}
