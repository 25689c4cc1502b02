/* Finds the end of a stream's data when its Length is missing or wrong, by looking for the keyword
 * "endstream" line by line. */
#pragma once

#include <optional>
#include <string_view>

#include "support/memory.h"
#include "support/streams/stream.h"

namespace tovk {

/* What earlier searches in one file found. Without it, a file whose many streams lack their "endstream"
 * would be read to its end once for each of them. All values are file offsets. */
struct KnownEndstreams {
  uint64_t noneFrom = UINT64_MAX; /* there is no "endstream" from here on */
  Map<uint64_t, uint64_t> found;  /* where a long search began -> the "endstream" that it found */
};

/* Returns the offset of the first line at or after the offset `start` that begins with "endstream"; nothing
 * when there is none. `known` may be null; otherwise the search uses and extends it. */
std::optional<uint64_t> KelFindEndstream(BXStmRec& stream, uint64_t start, KnownEndstreams* known);

/* Whether the keyword comes next. Consumes the bytes that match. */
bool KelMatchKeywordLine(std::string_view keyword, BXStmRec& stream);
/* Skips to the first byte of the next line that is not empty; false at the end of the data. */
bool KelSkipToNextLine(BXStmRec& stream);

}  // namespace tovk
