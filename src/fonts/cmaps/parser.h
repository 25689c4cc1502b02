/* Reads the text of a CMap: an embedded stream or a file. */
#pragma once

#include "fonts/cmaps/cmap.h"
#include "support/streams/stream.h"

namespace tovk {

/* Raises badCMap for what is no sound CMap, or builds on one that cannot be had. */
std::shared_ptr<const PDCMap> CMapParse(BXStmRec& stream);

}  // namespace tovk
