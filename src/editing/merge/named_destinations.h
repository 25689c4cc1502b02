/* Carries named destinations along with a whole document. A name that the target has gets a suffix, as in
 * intro.000, and the copied bookmarks and annotations follow it. */
#pragma once

#include <span>

#include "editing/merge/context.h"

namespace tovk {

/* New names by the old ones. The catalog's Dests dictionary and the Dests name tree share one set of names,
 * since readers look a name or a string up in both. */
using PDMergeDestRenames = Map<String, String>;

PDMergeDestRenames PDMergeNamedDests(PDMergeCtx& context);
/* Renames in the created bookmarks, and in the annotations and actions of the inserted pages. */
void PDMergeFixDestRefs(PDMergeCtx& context, const PDMergeDestRenames& renames,
                        std::span<const KelObj> pages);

}  // namespace tovk
