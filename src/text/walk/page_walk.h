/* Runs the contents of a page and the appearances of its annotations, in all layers, and gives an engine a
 * run for each shown string. Marked content may replace or hide strings. */
#pragma once

#include "text/finder/finder.h"

namespace tovk {

/* Returns false when the finder's progress procedure cancelled. Raises tooComplex for a page with more than
 * limits::pageCharacters. */
bool walkPageText(PDPage page, PDWordFinderRec& finder, WordList& list, WordEngine& engine);

}  // namespace tovk
