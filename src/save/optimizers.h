/* The passes that make a document smaller before it is saved. They are implemented in a higher layer
 * (editing), which registers them here. */
#pragma once

#include "tovk/pd/saving.h"

namespace tovk {

struct SaveOptimizers {
  using Pass = void (*)(PDDoc, const PDDocSaveParamsRec&);
  Pass mergeFonts, removeDuplicates, consolidateBackgrounds;
};

/* Registers the passes for the calling thread. */
void setSaveOptimizers(const SaveOptimizers* optimizers);

}  // namespace tovk
