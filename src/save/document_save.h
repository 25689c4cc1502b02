/* Saving a PDDoc: the choice of full or incremental, metadata and identifiers, encryption, and what
 * becomes of the open document afterwards. The functions of save.h write the objects. */
#pragma once

#include "tovk/pd/saving.h"

namespace tovk {

extern "C" void PDDocSaveCore(PDDoc doc, const PDDocSaveParamsRec* params);

}  // namespace tovk
