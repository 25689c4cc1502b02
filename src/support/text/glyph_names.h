/* Mapping glyph names to Unicode. */
#pragma once

#include <cstdint>
#include <string_view>

namespace tovk {

/* The character that a glyph name stands for, or 0. Understands the forms "uni20AC" and "u1F600", and
 * ignores a suffix: "a.alt" gives 'a'. */
char32_t unicodeOfGlyphName(std::string_view name);

}  // namespace tovk
