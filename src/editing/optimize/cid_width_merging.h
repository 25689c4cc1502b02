/* One W and one W2 array for two CIDFonts. */
#pragma once

#include <array>
#include <optional>

#include "support/memory.h"
#include "tovk/kel.h"

namespace tovk {

struct MergedCIDWidths {
  using Table = Map<uint16_t, std::array<float, 3>>; /* W has only the first value */
  Table horizontal, vertical;
  bool adds = false; /* the second font has a CID that the first one lacks */
};

/* Nothing when the fonts disagree about a CID or a default, or when an array cannot be read. */
std::optional<MergedCIDWidths> mergeCIDWidths(KelObj first, KelObj second);
void writeCIDWidths(KelObj cidFont, const MergedCIDWidths& widths);

}  // namespace tovk
