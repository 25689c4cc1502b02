/* Streams whose data lies in another file. */
#pragma once

#include "objects/document.h"

namespace tovk {

/* What the file that `fileSpec` names holds. A document may only use regular files of its own folder and
 * below: of any other, and when the document has no place itself, there is no data. */
IOStm KelOpenExternalData(KelDoc doc, KelObj fileSpec);

}  // namespace tovk
