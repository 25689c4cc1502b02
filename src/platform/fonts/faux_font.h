/* A "faux font" is a substitute with exactly the widths of a missing font: the closest of the 14 standard
 * fonts, with each glyph stretched or narrowed. It counts as a Type 1 font. */
#pragma once

#include "platform/fonts/font_set.h"

namespace tovk::gv {

struct FauxValues {
  std::array<int16_t, 256> widths = {}; /* thousandths of an em; 0 for unused codes */
  EncodingRef encoding;
  /* Widths by Unicode character, for glyphs without a code. */
  std::vector<std::pair<char32_t, int16_t>> characterWidths = {};
};

/* Builds the faux font from the closest standard font in `fonts`; null if that font is missing. */
FontRef makeFauxFont(const FontDesc& style, const FauxValues& faux, const TAVRef<FontSet>& fonts,
                     const FontValues& values);

}  // namespace tovk::gv
