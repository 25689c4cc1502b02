/* Document-wide properties from the catalog, for the layers above. */
#pragma once

#include "tovk/pd/types.h"

namespace tovk {

extern "C" BXBool PDDocIsTagged(PDDoc doc);
bool PDDocIsLeftToRight(PDDoc doc);
KelObj PDDocNewIndirectDict(PDDoc doc);

}  // namespace tovk
