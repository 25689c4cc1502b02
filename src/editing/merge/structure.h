/* Keeps inserted pages tagged: copies the structure elements that own their content, with their ancestors, or
 * all elements for a whole document. */
#pragma once

#include "editing/merge/context.h"

namespace tovk {

/* Call after the pages are copied. Raises badStructure for an entry of the wrong type, leaving the
 * target's tree unchanged. */
void PDStructMergeTrees(PDMergeCtx& context);

}  // namespace tovk
