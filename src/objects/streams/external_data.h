/* Streams whose data lies in another file. */
#pragma once

#include "objects/document.h"

namespace tovk {

/* Opens the file that `fileSpec` names. A document may use other files only if the client allowed it, and
 * then only regular files in its own folder and below. Any other file yields no data. */
IOStm KelOpenExternalData(KelDoc doc, KelObj fileSpec);

}  // namespace tovk
