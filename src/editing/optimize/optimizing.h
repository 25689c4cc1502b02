/* The optional passes with which a save makes a document smaller. No pass changes how a page looks or
 * destroys an object; a full save simply omits the objects that are no longer referenced. */
#pragma once

#include "editing/progress_procs.h"
#include "tovk/pd/types.h"

namespace tovk {

/* Where resources or page content streams are equal, makes all references point to one of them. Of fonts
 * only the programs, widths, ToUnicode maps and Type 3 glyphs are shared; the rest is left to
 * font_merging.h. */
void PDDocRemoveDuplicateObjects(PDDoc doc, const ProgressProcs& progress);

/* Compresses the pages' content streams with FlateDecode. A shared stream of more than `threshold` decoded
 * bytes stays shared; a smaller one is copied for each use. */
void PDDocConsolidatePageBackgrounds(PDDoc doc, uint32_t threshold, const ProgressProcs& progress);

/* Registers these passes with the save code. */
void optimizingStart();

}  // namespace tovk
