/* Finds structural keywords (obj, stream, trailer and others) in the raw bytes of a file, for repair. */
#pragma once

#include <string_view>

#include "support/memory.h"
#include "support/streams/stream.h"

namespace tovk {

struct Keyword {
  enum Kind { none, label, trailer, table, startxref, stream };

  Kind kind = none;
  uint64_t start = 0; /* file offset of the keyword, or of a label's object number */
  uint64_t end = 0;
  uint32_t number = 0; /* the object number, if the keyword is a label */
  uint16_t generation = 0;
};

class KeywordSearch {
 public:
  explicit KeywordSearch(BXStmRec& input) : input_(input) {}

  /* Returns the first keyword at or after the file offset `place`; its kind is `none` if there is no more. */
  Keyword next(uint64_t place);

  /* Returns the file offset just past the first `word` that begins at or after the offset `place`, and before
   * `limit`; 0 if there is none. */
  uint64_t findEnd(std::string_view word, uint64_t place, uint64_t limit = UINT64_MAX);

 private:
  template <class Match>
  void search(uint64_t origin, Match match);

  BXStmRec& input_;
  Vector<char> window_;
};

}  // namespace tovk
