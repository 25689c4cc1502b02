/* Cleans up the Kids of copied form fields. Copying a widget copies its ancestor fields, but not the other
 * kids of those fields, since such kids may hold values from pages that were not copied. */
#pragma once

#include "editing/merge/context.h"

namespace tovk {

/* Removes uncopied kids, and their export values, from the copied fields. Call it after
 * PDMergeResolvePageRefs. */
void dropMissingKids(const PDMergeCtx& context);

}  // namespace tovk
