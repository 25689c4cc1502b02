/* New CFF fonts out of embedded ones. */
#pragma once

#include <functional>

#include "fonts/cff/reader.h"

namespace tovk {

/* Whether the two can become one font. */
bool CffSameFont(const FontTopDict& a, const FontTopDict& b);

/* One font with the glyphs of two subsets, under a new name when one is given. Raises badFontProgram when
 * they do not go together. */
Vector<uint8_t> CffMerge(const CffFont& first, const CffFont& second, std::string_view newName = {});

/* A font with the listed glyphs, which are sorted, and the one for missing characters. Glyphs of a font with
 * CIDs are numbered by those, and keep them. Others keep their names, or get CIDs for them: their old
 * numbers. */
Vector<uint8_t> CffSubset(const CffFont& font, const Vector<uint16_t>& glyphs, bool cidKeyed,
                          std::string_view newName = {});

}  // namespace tovk
