/* Finds the installed font that a font without a usable program names. Each returns an empty reference when
 * there is none. */
#pragma once

#include "fonts/records/font.h"
#include "fonts/records/standard_fonts.h"
#include "platform/fonts/font.h"

namespace tovk {

/* The standard font that a name without spaces is equivalent to; null for any other name. */
const StandardFont* standardFontOfAlias(std::string_view name);

/* The names that are equivalent to a standard font's, its own among them. The best font comes first. */
std::span<const std::string_view> aliasesOf(const StandardFont& font);

/* For a Type 1 or TrueType font that has one of the names of the 14 standard fonts, or of their equivalents.
 */
gv::FontRef PDFontFindStandardAlias(PDFont font, std::string_view name);

/* For a simple font, or a CIDFontType2 that shows glyphs by their index. */
gv::FontRef PDFindInstalledFontForPDFont(PDFont font, std::string_view name);

/* Whether a font has the rarer Latin glyphs that the PDFont's encoding can ask for. */
bool PDFontHasExtraGlyphs(const gv::Font& candidate, PDFont font);

/* A Type 0 font with an Identity CMap whose CIDs need no character collection to find their glyphs. */
bool PDFontIsIdentityCIDFont(PDFont font);
/* One of those whose collection is Identity, supplement 0. */
bool PDFontIsIdentityOrderingCID(PDFont font);

}  // namespace tovk
