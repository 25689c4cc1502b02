/* Keeps inserted pages tagged: copies the structure elements that own their content, with their ancestors, or
 * all elements for a whole document. Roles, classes and IDs that clash get new names, as in Chapter+1. */
#pragma once

#include "editing/merge/context.h"

namespace tovk {

/* Call when the pages are copied. Raises badStructure for an entry of the wrong type. */
void PDStructMergeTrees(PDMergeCtx& context);

}  // namespace tovk
