/* Inserting pages (PDDocInsertPages), for the listeners that finish it. */
#pragma once

#include "editing/merge/context.h"

namespace tovk {

/* While the insertion into `target` is being announced as done: what it has copied. Otherwise null. */
PDMergeCtx* announcedInsertion(PDDoc target);

}  // namespace tovk
