/* Gives the listeners of PDDocInsertPages access to the insertion's state. */
#pragma once

#include "editing/merge/context.h"

namespace tovk {

/* During the DocDidInsertPages notification for `target`, returns that insertion's context. Otherwise
 * returns null. */
PDMergeCtx* announcedInsertion(PDDoc target);

}  // namespace tovk
