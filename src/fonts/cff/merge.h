/* Merges and subsets CFF fonts. */
#pragma once

#include <functional>

#include "fonts/cff/reader.h"

namespace tovk {

/* Whether the Top DICTs allow a merge. */
bool CffSameFont(const FontTopDict& a, const FontTopDict& b);

/* One font with the glyphs of two subsets, under a new name when one is given. Raises badFontProgram when
 * they conflict. */
Vector<uint8_t> CffMerge(const CffFont& first, const CffFont& second, std::string_view newName = {});

/* A font with .notdef and the listed glyphs, which are sorted. They are CIDs in a CID-keyed font, and stay
 * so. Otherwise they are glyph IDs, and keep their names or, with `cidKeyed`, become CIDs. */
Vector<uint8_t> CffSubset(const CffFont& font, const Vector<uint16_t>& glyphs, bool cidKeyed,
                          std::string_view newName = {});

}  // namespace tovk
