/* The passes that a save runs, when it is asked to, to make a document smaller. None changes how a page
 * looks, and none destroys an object: a full save leaves behind what nothing refers to any more. */
#pragma once

#include "editing/progress_procs.h"
#include "tovk/pd/types.h"

namespace tovk {

/* Makes resources and page contents that are equal refer to one object. Of fonts only the programs, widths,
 * ToUnicode maps and Type 3 glyphs are shared; the rest is left to font_merging.h. */
void PDDocRemoveDuplicateObjects(PDDoc doc, const ProgressProcs& progress);

/* Gives every content stream FlateDecode. Pages that share one of more than `threshold` bytes go on sharing
 * it. */
void PDDocConsolidatePageBackgrounds(PDDoc doc, uint32_t threshold, const ProgressProcs& progress);

/* Registers the passes with the save. */
void optimizingStart();

}  // namespace tovk
