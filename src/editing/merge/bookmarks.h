/* When pages of one document (the source) are inserted into another (the target), copies the source's
 * bookmarks. */
#pragma once

#include "editing/merge/context.h"

namespace tovk {

/* Copies the source's outline. If the target had no pages, the copy becomes its outline. Otherwise the
 * copy goes under a new last top-level bookmark, titled with the source's file name. */
void PDMergeBookmarks(PDMergeCtx& context);
/* Undoes PDMergeBookmarks. */
void removeMergedBookmarks(PDMergeCtx& context);

}  // namespace tovk
