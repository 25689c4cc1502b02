/* Puts the characters of one line into reading order: first by their places, then, with Hebrew or Arabic
 * among them, by a reduced form of the Unicode Bidirectional Algorithm (UAX #9). The characters that one PDF
 * character code stands for (a ligature, say) always stay together and in their order. */
#pragma once

#include <span>

#include "text/engine/runs.h"

namespace tovk {

struct LineOrderOptions {
  bool hasRightToLeft;
  bool paragraphIsLeftToRight;
  bool gapsEndWords;
};

/* Reorders the characters in [start, end). A line with right-to-left text gets a space for each gap.
 * Returns the new end of the line. */
size_t reorderLine(RunChain& chain, size_t start, size_t end, const LineOrderOptions& options);

/* Reverses one run, but keeps the characters of each character code in their order. */
void reverseCodes(std::span<PDTextRunChar> characters);

}  // namespace tovk
