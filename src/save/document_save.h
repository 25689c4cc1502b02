/* Saving a PDDoc: the choice of full or incremental, metadata and identifiers, encryption, and what
 * becomes of the open document afterwards. The objects are written by save.h. */
#pragma once

#include "tovk/pd/saving.h"

namespace tovk {

void PDDocSaveCore(PDDoc doc, const PDDocSaveParamsRec& params);
extern "C" void PDDocSaveCore(PDDoc doc,
                              const PDDocSaveParamsRec* params); /* for plug-ins; it may stop early */

}  // namespace tovk
