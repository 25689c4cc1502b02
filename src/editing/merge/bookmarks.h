/* Carries bookmarks along with inserted pages. */
#pragma once

#include "editing/merge/context.h"

namespace tovk {

/* Copies the source's outline. In an empty target it becomes the outline. Otherwise it goes under a new
 * last top-level bookmark, titled with the source's file name. */
void PDMergeBookmarks(PDMergeCtx& context);
/* Undoes PDMergeBookmarks. */
void removeMergedBookmarks(PDMergeCtx& context);

}  // namespace tovk
