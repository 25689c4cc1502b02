/* Puts the characters of one line into reading order. They are first sorted by position along the
 * baseline. If Hebrew or Arabic is among them, they are then reordered by a reduced form of the Unicode
 * Bidirectional Algorithm (UAX #9). The characters that one PDF character code stands for (a ligature,
 * say) always stay together and in their order. */
#pragma once

#include <optional>
#include <span>

#include "text/engine/runs.h"

namespace tovk {

struct LineOrderOptions {
  bool hasRightToLeft;
  /* The direction of the line's paragraph. If it is not known, it is guessed from the line. */
  std::optional<bool> paragraphIsLeftToRight;
  bool gapsEndWords;
};

/* Reorders the line that occupies the indexes [start, end) of `chain.chars`. In a line with right-to-left
 * text, a space is inserted for each gap. Returns the line's new end index. */
size_t reorderLine(RunChain& chain, size_t start, size_t end, const LineOrderOptions& options);

/* Reverses one run, but keeps the characters of each character code in their order. */
void reverseCodes(std::span<PDTextRunChar> characters);

}  // namespace tovk
