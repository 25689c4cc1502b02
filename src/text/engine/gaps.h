/* Tells the gaps between words from letter spacing. */
#pragma once

#include "text/engine/runs.h"

namespace tovk {

/* Whether `next`, shown just after `run`, can continue its letter spacing: both have the same positive
 * character spacing, or each is a single letter that was moved to its place, less than its height from the
 * other. */
bool areSpacedAlike(const PDTextRun& run, const PDTextRun& next);
/* Whether `next` begins just where the character spacing after the string `run` ends. OCR programs stretch
 * words over the picture of a page so, and show the last letter of each by itself, without spacing. */
bool followsSpacedString(const PDTextRun& run, const PDTextRun& next);
/* Whether `next` is visibly apart from `character`, or starts before `character` does. */
bool hasGap(const RunChain& chain, const PDTextRunChar& character, const PDTextRunChar& next);

}  // namespace tovk
