/* When pages of one document (the source) are inserted into another (the target), copies the article
 * threads on those pages. */
#pragma once

#include "editing/merge/context.h"

namespace tovk {

/* Copies the source's threads. Beads on pages that were not copied are left out, and so are threads left
 * without beads. */
void PDMergeThreads(PDMergeCtx& context);
/* Undoes PDMergeThreads. */
void removeMergedThreads(PDMergeCtx& context);

}  // namespace tovk
