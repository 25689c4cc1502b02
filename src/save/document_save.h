/* Saving a PDDoc: the choice of full or incremental, metadata and identifiers, encryption, and what
 * becomes of the open document afterwards. The functions of save.h write the objects. */
#pragma once

#include "tovk/pd/saving.h"

namespace tovk {

void PDDocSaveCore(PDDoc doc, const PDDocSaveParamsRec& params);
/* For plug-ins: `params` may be an older, shorter record, as its size field says. */
extern "C" void PDDocSaveCore(PDDoc doc, const PDDocSaveParamsRec* params);

}  // namespace tovk
