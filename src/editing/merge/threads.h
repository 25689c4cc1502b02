/* Carries article threads along with inserted pages. */
#pragma once

#include "editing/merge/context.h"

namespace tovk {

/* Beads on pages that were not copied are left out, and so are threads without beads. */
void PDMergeThreads(PDMergeCtx& context);
/* Undoes it. */
void removeMergedThreads(PDMergeCtx& context);

}  // namespace tovk
