/* Merges the W and W2 arrays of two CIDFonts. */
#pragma once

#include <optional>

#include "fonts/records/cid_widths.h"

namespace tovk {

struct MergedCIDWidths {
  Vector<CIDWidthRange> horizontal, vertical; /* from W and W2; each sorted, without overlaps */
  bool firstLacksSome = false;                /* the first font has no entry for some of these CIDs */
  bool secondLacksSome = false;
};

/* Returns the union of the widths; nullopt when the fonts differ in a CID's metrics or in a default, or
 * when an array cannot be read. */
std::optional<MergedCIDWidths> WidthsCompatible(KelObj first, KelObj second);
/* Writes the union into the first font. */
void MergeWidths(KelObj first, const MergedCIDWidths& widths);

}  // namespace tovk
