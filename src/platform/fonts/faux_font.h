/* A substitute with exactly the widths of the font that is missing: the standard font that comes closest,
 * with its glyphs stretched or narrowed. It counts as a Type 1 font. */
#pragma once

#include "platform/fonts/font_set.h"

namespace tovk::gv {

struct FauxValues {
  std::array<int16_t, 256> widths = {}; /* thousandths of an em; 0 for unused codes */
  EncodingRef encoding;
  std::vector<std::pair<char32_t, int16_t>> characterWidths = {}; /* of glyphs that have no code */
};

/* Builds the faux font from the closest standard font in `fonts`; null if that font is missing. */
FontRef makeFauxFont(const FontDesc& style, const FauxValues& faux, const TAVRef<FontSet>& fonts,
                     const FontValues& values);

}  // namespace tovk::gv
