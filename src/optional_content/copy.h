/* Carries optional content along with pages that were copied into another document. */
#pragma once

#include "tovk/pdoc/types.h"

namespace tovk {

/* Stores the copy of a source object and returns true, or returns false when the object was not copied. */
using OCMapProc = BXBool (*)(KelObj source, KelObj* copy, void* clientData);

/* Makes the copied group dictionaries groups of `target`, with their current states, and merges the source's
 * configurations into the target's. Groups that were not copied are left out; when none was, nothing changes.
 * With `groupByDocument` the groups of each document stand in Order under its file name. Asks no permission,
 * and only reads `source`. */
void PDDocCopyOCFromDoc(PDDoc target, PDDoc source, OCMapProc map, void* clientData, bool groupByDocument);

}  // namespace tovk
