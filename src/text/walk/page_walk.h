/* Interprets a page's contents and annotation appearances, including hidden layers, and passes a run for
 * each shown string to a WordEngine, which splits the runs into words. Marked content may replace or hide
 * strings. */
#pragma once

#include "text/finder/finder.h"

namespace tovk {

/* Returns false when the finder's progress procedure cancelled. Raises tooComplex for a page with more than
 * limits::pageCharacters. */
bool walkPageText(PDPage page, PDWordFinderRec& finder, WordList& list, WordEngine& engine);

}  // namespace tovk
