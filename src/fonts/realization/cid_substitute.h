/* A substitute for a Type 0 font of one of the four standard character collections, put together from
 * installed fonts. */
#pragma once

#include "fonts/realization/realized_font.h"

namespace tovk {

/* Fills in the font of `realized` and what goes with it. Returns false, with a note on the document where
 * something is missing, when no substitute can be made. */
bool PDFontMakeCIDSubstitute(PDRealizedFont& realized, bool embeddableOnly);

/* A substitute of embeddable fonts even where the font itself is at hand, for printers that cannot take that.
 * Returns a handle that the caller gives to PDRealizedFontRelease before the document closes, or 0. */
int32_t PDFontRealizeCIDSubstitute(PDFont font);

/* The glyph for a CID in such a substitute; 0 when no component has its character. */
uint32_t glyphInCIDSubstitute(const PDRealizedFont& realized, uint16_t cid);

}  // namespace tovk
