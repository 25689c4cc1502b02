#include "objects/syntax/endstream.h"

#include <algorithm>

#include "objects/syntax/tokenizer.h"

namespace tovk {

bool KelMatchKeywordLine(std::string_view keyword, BXStmRec& stream) {
  for (char expected : keyword) {
    int c = stream.GetByte();
    if (c == static_cast<uint8_t>(expected)) continue;
    if (c >= 0) stream.Unget();
    return false;
  }
  int c = stream.GetByte();
  if (c >= 0) stream.Unget();
  return classesOf(c) & kelEndsToken;
}

/* Whether "endstream" comes next, followed in its line by nothing or by "endobj". */
static bool matchEndstream(BXStmRec& stream) {
  if (!KelMatchKeywordLine("endstream", stream)) return false;
  const uint64_t behindWord = stream.Tell();
  int c = stream.GetByte();
  while (c == ' ' || c == '\t') c = stream.GetByte();
  if (c >= 0) stream.Unget();
  const bool ends = c < 0 || c == '\r' || c == '\n' || KelMatchKeywordLine("endobj", stream);
  stream.SeekTo(behindWord);
  return ends;
}

std::optional<uint64_t> KelFindEndstream(BXStmRec& stream, uint64_t start, KnownEndstreams* known) {
  constexpr uint64_t longSearch = 4096; /* bytes; a shorter search is cheap to repeat */
  KnownEndstreams unshared;
  if (!known) known = &unshared;
  const auto later = known->found.upper_bound(start);
  if (later != known->found.begin() && std::prev(later)->second >= start) return std::prev(later)->second;

  uint64_t line = start;
  for (stream.SeekTo(start); !matchEndstream(stream); line = stream.Tell()) {
    if (later != known->found.end() && line >= later->first) { /* an earlier search went on from here */
      line = later->second;
      break;
    }
    if (line >= known->noneFrom || !KelSkipToNextLine(stream)) {
      known->noneFrom = std::min(known->noneFrom, start);
      return std::nullopt;
    }
  }
  if (line - start >= longSearch) known->found.emplace(start, line);
  return line;
}

bool KelSkipToNextLine(BXStmRec& stream) {
  const uint8_t* data;
  bool lineEnded = false;
  while (size_t size = stream.Peek(data)) {
    const uint8_t* end = data + size;
    const uint8_t* next = data;
    if (!lineEnded) next = std::find_if(next, end, [](uint8_t c) { return c == '\r' || c == '\n'; });
    lineEnded |= next != end;
    if (lineEnded) next = std::find_if(next, end, [](uint8_t c) { return c != '\r' && c != '\n'; });
    stream.Consume(static_cast<size_t>(next - data));
    if (next != end) return true;
  }
  return lineEnded;
}

}  // namespace tovk
