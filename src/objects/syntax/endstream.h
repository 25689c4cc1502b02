/* Finds the end of a stream's data when its Length is missing or wrong, by looking for the keyword
 * "endstream". */
#pragma once

#include <optional>

#include "support/memory.h"
#include "support/streams/stream.h"

namespace tovk {

/* What earlier searches in one file found. Without it, a file whose many streams lack their "endstream"
 * would be read to its end once for each of them. All values are file offsets. */
struct KnownEndstreams {
  uint64_t noneFrom = UINT64_MAX; /* there is no "endstream" from here on */
  Map<uint64_t, uint64_t> found;  /* where a long search began -> the "endstream" that it found */
};

/* Returns the offset of the first "endstream" at or after the offset `start` that ends the data: one that is
 * a line of its own, or that "endobj" follows. Returns nothing when there is none. `known` may be null;
 * otherwise the search uses and extends it. */
std::optional<uint64_t> KelFindEndstream(BXStmRec& stream, uint64_t start, KnownEndstreams* known);

}  // namespace tovk
