/* Copies the named destinations when a whole document is inserted. A name that the target already uses
 * gets a suffix, as in intro.000, and the copied bookmarks and annotations are updated to match. When only
 * some pages are inserted, what leads to a name gets the destination itself. */
#pragma once

#include <span>

#include "editing/merge/context.h"

namespace tovk {

/* Maps old names to new ones. The catalog's Dests dictionary and the Dests name tree share one namespace,
 * since readers look a name or a string up in both. */
using PDMergeDestRenames = Map<String, String>;

PDMergeDestRenames PDMergeNamedDests(PDMergeCtx& context);
/* Applies `renames` to the copied bookmarks, and to the annotations and actions of the inserted pages. */
void PDMergeFixDestRefs(PDMergeCtx& context, const PDMergeDestRenames& renames,
                        std::span<const KelObj> pages);
/* Replaces the names of the source's destinations, in the same places, by copies of those destinations. */
void PDMergeResolveDestRefs(PDMergeCtx& context, std::span<const KelObj> pages);

}  // namespace tovk
