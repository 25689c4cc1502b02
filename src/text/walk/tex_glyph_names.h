/* The glyph names of TeX's mathematical fonts that the standard glyph list lacks. Files made with these
 * fonts often have no ToUnicode CMap. */
#pragma once

#include <string_view>

namespace tovk {

/* Returns the character that the name stands for, or 0. A name with a size suffix, such as
 * "summationdisplay" or "parenleftBig", gives the character of the name without it. */
char32_t unicodeOfTeXGlyphName(std::string_view name);

}  // namespace tovk
