/* Carries named destinations along with a whole document. A name that the target has gets a suffix, as in
 * intro.000, and the copied bookmarks and links follow it. */
#pragma once

#include "editing/merge/context.h"

namespace tovk {

struct PDMergeDestRenames {
  Map<String, String> names;   /* keys of the catalog's Dests dictionary */
  Map<String, String> strings; /* keys of the Dests name tree */
};

PDMergeDestRenames PDMergeNamedDests(PDMergeCtx& context);
/* Renames in the created bookmarks, and in the links of `count` target pages from `first` on. */
void PDMergeFixDestRefs(PDMergeCtx& context, const PDMergeDestRenames& renames, int32_t first, int32_t count);

}  // namespace tovk
