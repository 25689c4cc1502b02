/* Reads the text of a CMap: an embedded stream or a file. */
#pragma once

#include "fonts/cmaps/cmap.h"
#include "support/streams/stream.h"

namespace tovk {

/* Raises badCMap for a malformed CMap, or one whose usecmap cannot be found. */
std::shared_ptr<const PDCMap> CMapParse(BXStmRec& stream);

/* Reads a CMap that a document embeds. Producers often get these wrong, so the counts of sections are ignored
 * and malformed entries are skipped. `base` is the CMap that the stream's UseCMap entry gives, or null.
 * Raises only if the CMap is damaged and no mapping could be read. */
std::shared_ptr<const PDCMap> CMapParseEmbedded(BXStmRec& stream, const PDCMap* base);

}  // namespace tovk
