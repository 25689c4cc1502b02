/* Keeps inserted pages tagged: copies the structure elements that own the pages' content, and the
 * ancestors of those elements. When a whole document is inserted, all its structure elements are copied. */
#pragma once

#include "editing/merge/context.h"

namespace tovk {

/* Call after the pages are copied. Raises badStructure for an entry of the wrong type, leaving the
 * target's tree unchanged. */
void PDStructMergeTrees(PDMergeCtx& context);

}  // namespace tovk
