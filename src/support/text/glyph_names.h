/* Glyph names, the common language of fonts and encodings. */
#pragma once

#include <cstdint>
#include <string_view>

namespace tovk {

/* The character that a glyph name stands for, or 0. "uni20AC" and "u1F600" count, and "a.alt" is an a. */
char32_t unicodeOfGlyphName(std::string_view name);

}  // namespace tovk
