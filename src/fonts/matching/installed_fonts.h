/* Finds an installed font by name for a PDFont that has no usable embedded program. The search functions
 * return null if there is none. */
#pragma once

#include "fonts/records/font.h"
#include "fonts/records/standard_fonts.h"
#include "platform/fonts/font.h"

namespace tovk {

/* Returns the standard font for which `name` (without spaces) is an alias; null if there is none. */
const StandardFont* standardFontOfAlias(std::string_view name);
/* Returns Symbol or ZapfDingbats if `name` is an alias of it, with or without a style such as ",Bold"; else
 * null. */
const StandardFont* symbolFontOfAlias(std::string_view name);

/* Returns the names of fonts that can replace `font`, including its own name. The preferred name comes
 * first. */
std::span<const std::string_view> aliasesOf(const StandardFont& font);

/* Finds the installed font for a Type 1 or TrueType font that is named like one of the 14 standard fonts
 * or their aliases. */
gv::FontRef PDFontFindStandardAlias(PDFont font, std::string_view name);

/* Finds the installed font for a simple font, or for a CIDFontType2 whose CIDs are glyph IDs. */
gv::FontRef PDFindInstalledFontForPDFont(PDFont font, std::string_view name);

/* Whether `candidate` has those glyphs of the encoding of `font` that Latin fonts often lack, such as eth
 * or dotlessi. */
bool PDFontHasExtraGlyphs(const gv::Font& candidate, PDFont font);

/* Whether `font` is a Type 0 font with an Identity CMap, whose CIDs select glyphs without the help of a
 * character collection. */
bool PDFontIsIdentityCIDFont(PDFont font);
/* Whether PDFontIsIdentityCIDFont holds and the character collection is Identity, supplement 0. */
bool PDFontIsIdentityOrderingCID(PDFont font);

}  // namespace tovk
