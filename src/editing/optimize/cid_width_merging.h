/* One W and one W2 array for two CIDFonts. */
#pragma once

#include <optional>

#include "fonts/records/cid_widths.h"

namespace tovk {

struct MergedCIDWidths {
  Vector<CIDWidthRange> horizontal, vertical; /* sorted; they do not overlap */
  bool firstLacksSome = false;                /* of these CIDs */
  bool secondLacksSome = false;
};

/* The union of the widths. Nothing when the fonts disagree about a CID or a default, or when an array cannot
 * be read. */
std::optional<MergedCIDWidths> WidthsCompatible(KelObj first, KelObj second);
/* Writes the union into the first font. */
void MergeWidths(KelObj first, const MergedCIDWidths& widths);

}  // namespace tovk
