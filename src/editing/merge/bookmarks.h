/* Carries bookmarks along with inserted pages. */
#pragma once

#include "editing/merge/context.h"

namespace tovk {

/* The source's outline becomes that of an empty target, else its last top-level bookmark, which has the name
 * of the source's file as its title. */
void PDMergeBookmarks(PDMergeCtx& context);
/* Undoes it. */
void removeMergedBookmarks(PDMergeCtx& context);

}  // namespace tovk
