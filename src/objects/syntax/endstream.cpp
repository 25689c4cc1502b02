#include "objects/syntax/endstream.h"

#include <algorithm>

#include "objects/syntax/keyword_search.h"
#include "objects/syntax/tokenizer.h"

namespace tovk {
namespace {

constexpr std::string_view endstream = "endstream";

bool isLineEnd(int c) { return c == '\r' || c == '\n'; }

/* Skips blanks, and line ends too if `lines` is set. Returns the byte after them, which stays unread. */
int skipBlanks(BXStmRec& stream, bool lines) {
  int c = stream.GetByte();
  while (c == ' ' || c == '\t' || (lines && isLineEnd(c))) c = stream.GetByte();
  if (c >= 0) stream.Unget();
  return c;
}

/* Whether "endobj" comes next. */
bool matchEndobj(BXStmRec& stream) {
  for (char expected : std::string_view("endobj"))
    if (stream.GetByte() != expected) return false;
  return classesOf(stream.GetByte()) & kelEndsToken;
}

/* Whether the word "endstream" at offset `place` ends the data that begins at `start`. */
bool endsData(BXStmRec& stream, uint64_t place, uint64_t start) {
  bool beginsLine = place == start;
  if (!beginsLine) {
    stream.SeekTo(place - 1);
    beginsLine = isLineEnd(stream.GetByte());
  }
  stream.SeekTo(place + endstream.size());
  const int next = skipBlanks(stream, false);
  if (beginsLine && (next < 0 || isLineEnd(next))) return true;
  skipBlanks(stream, true);
  return matchEndobj(stream);
}

}  // namespace

std::optional<uint64_t> KelFindEndstream(BXStmRec& stream, uint64_t start, KnownEndstreams* known) {
  constexpr uint64_t longSearch = 4096; /* bytes; a shorter search is cheap to repeat */
  KnownEndstreams unshared;
  if (!known) known = &unshared;
  const auto later = known->found.upper_bound(start);
  if (later != known->found.begin() && std::prev(later)->second >= start) return std::prev(later)->second;

  /* Beyond `limit`, earlier searches tell the result. */
  const uint64_t limit = later != known->found.end() ? later->first : known->noneFrom;
  KeywordSearch search(stream);
  uint64_t place = start, end = search.findEnd(endstream, place, limit);
  while (end && !endsData(stream, end - endstream.size(), start)) end = search.findEnd(endstream, end, limit);
  if (end) {
    place = end - endstream.size();
  } else if (later != known->found.end()) {
    place = later->second;
  } else {
    known->noneFrom = std::min(known->noneFrom, start);
    return std::nullopt;
  }
  if (place - start >= longSearch) known->found.emplace(start, place);
  return place;
}

}  // namespace tovk
