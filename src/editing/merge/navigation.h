/* Carries bookmarks and article threads along with inserted pages. */
#pragma once

#include "editing/merge/context.h"

namespace tovk {

/* The source's outline becomes that of an empty target, else its last top-level bookmark. */
void PDMergeBookmarks(PDMergeCtx& context);
/* Beads on pages that were not copied are left out, and so are threads without beads. */
void PDMergeThreads(PDMergeCtx& context);

}  // namespace tovk
