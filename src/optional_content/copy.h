/* Carries optional content along with pages that were copied into another document. */
#pragma once

#include "tovk/pdoc/types.h"

namespace tovk {

/* Stores the copy of a source object and returns true, or returns false when the object was not copied. */
using OCMapProc = BXBool (*)(KelObj source, KelObj* copy, void* clientData);

/* Registers the copied group dictionaries as groups of `target`, with their current states, and merges the
 * source's configurations into the target's. Groups that were not copied are left out; when none was,
 * nothing changes. With `groupByDocument`, Order lists the groups of each document under its file name.
 * Checks no permission, and does not change `source`. */
void PDDocCopyOCFromDoc(PDDoc target, PDDoc source, OCMapProc map, void* clientData, bool groupByDocument);

}  // namespace tovk
