/* Merges and subsets CFF fonts. */
#pragma once

#include <functional>

#include "fonts/cff/reader.h"

namespace tovk {

/* Whether two fonts' Top DICTs agree well enough for CFFMergeFonts. */
bool CffWriteSameFont(const FontTopDict& a, const FontTopDict& b);

/* Returns one font with the glyphs of two subsets, named `newName` unless that is empty. Raises
 * badFontProgram if the subsets conflict. */
Vector<uint8_t> CFFMergeFonts(const CffFont& first, const CffFont& second, std::string_view newName = {});

/* Returns a font with .notdef and `glyphs`, which must be sorted. For a CID-keyed font, `glyphs` are CIDs,
 * and the result keeps them. Otherwise they are glyph IDs; the glyphs keep their names or, with
 * `cidKeyed`, get their IDs as CIDs. */
Vector<uint8_t> CffSubset(const CffFont& font, const Vector<uint16_t>& glyphs, bool cidKeyed,
                          std::string_view newName = {});

}  // namespace tovk
