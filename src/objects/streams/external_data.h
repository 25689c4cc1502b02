/* Streams whose data lies in another file. */
#pragma once

#include "objects/document.h"

namespace tovk {

/* Opens the file that `fileSpec` names. A document may only use regular files in its own folder and below:
 * any other file, and any file of a document without a path, yields no data. */
IOStm KelOpenExternalData(KelDoc doc, KelObj fileSpec);

}  // namespace tovk
