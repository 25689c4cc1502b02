/* Reads the text of a CMap: an embedded stream or a file. */
#pragma once

#include "fonts/cmaps/cmap.h"
#include "support/streams/stream.h"

namespace tovk {

/* Raises badCMap for a malformed CMap, or one whose usecmap cannot be found. */
std::shared_ptr<const PDCMap> CMapParse(BXStmRec& stream);

}  // namespace tovk
