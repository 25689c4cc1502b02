/* A substitute for a Type 0 font of one of the four standard character collections, put together from
 * installed fonts. */
#pragma once

#include "fonts/realization/realized_font.h"

namespace tovk {

/* Builds the substitute and stores it in `realized`. Returns false if none can be made; a missing font or
 * CMap is also added to the document's error list. */
bool PDFontMakeCIDSubstitute(PDRealizedFont& realized, bool embeddableOnly);

/* Builds a substitute from embeddable fonts even if the font itself is available, for printers that cannot
 * use the original. Returns 0 on failure, else a handle that the caller passes to PDRealizedFontRelease
 * before the document closes. */
int32_t PDFontRealizeCIDSubstitute(PDFont font);

/* Returns the substitute's glyph for a CID; 0 if none of the fonts that make up the substitute has the
 * character. */
uint32_t glyphInCIDSubstitute(const PDRealizedFont& realized, uint16_t cid);

}  // namespace tovk
