/* Document-wide properties from the catalog, for the layers above. */
#pragma once

#include "tovk/pd/types.h"

namespace tovk {

/* Whether the document has a structure tree and its MarkInfo says Marked. C linkage, for plug-ins. */
extern "C" BXBool PDDocIsTagged(PDDoc doc);
/* The reading direction: the thread's preference if one is set, else the document's viewer preference. */
bool PDDocIsLeftToRight(PDDoc doc);
/* Whether either of them names a direction. Left to right is the default. */
bool PDDocNamesReadingDirection(PDDoc doc);
/* Returns a new, empty indirect dictionary of the document. */
KelObj PDDocNewIndirectDict(PDDoc doc);

}  // namespace tovk
