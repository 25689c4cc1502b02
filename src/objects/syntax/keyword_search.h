/* Finds structural keywords (obj, stream, trailer and others) in the raw bytes of a file, for repair. */
#pragma once

#include <string_view>

#include "support/memory.h"
#include "support/streams/stream.h"

namespace tovk {

struct Keyword {
  enum Kind { none, label, trailer, table, stream };

  Kind kind = none;
  uint64_t start = 0; /* offset of the keyword; for a label, of its object number */
  uint64_t end = 0;
  uint32_t number = 0; /* the object number, if the keyword is a label */
  uint16_t generation = 0;
};

class KeywordSearch {
 public:
  explicit KeywordSearch(BXStmRec& input) : input_(input) {}

  /* The first keyword from `place` on. */
  Keyword next(uint64_t place);

  /* The offset after the next `word`, or 0 when it does not occur again. */
  uint64_t findEnd(std::string_view word, uint64_t place);

 private:
  template <class Match>
  void search(uint64_t origin, Match match);

  BXStmRec& input_;
  Vector<char> window_;
};

}  // namespace tovk
