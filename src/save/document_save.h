/* Saving a document as its clients see it: what kind of save it takes, what the file says about itself, how it is
 * protected, and what becomes of the open document afterwards. The objects are written by save.h. */
#pragma once

#include "tovk/pd.h"

namespace tovk {

/* What all saves come down to. Plug-ins reach it through a table. */
extern "C" void PDDocSaveCore(PDDoc doc, const PDDocSaveParamsRec* params);

}  // namespace tovk
