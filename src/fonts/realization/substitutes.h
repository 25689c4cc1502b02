/* Fonts that are made up for a PDFont that is neither embedded nor installed, and copies of fonts under other
 * names. Each returns an empty reference when the font layer has nothing to make it from. */
#pragma once

#include <array>

#include "fonts/codes/code_reader.h"
#include "fonts/records/font.h"
#include "platform/fonts/encoding.h"

namespace tovk {

/* The look of a font, as far as its descriptor and its name tell. */
gv::FontDesc fontDescOf(PDFont font);

/* The standard font that comes closest, with every glyph scaled to the PDFont's width for its code. */
gv::FontRef PDFontMakeFauxFont(PDFont font, const gv::EncodingRef& encoding, std::string_view name);
/* The same with widths of the caller's, in glyph units. */
gv::FontRef makeFauxFont(PDFont font, const gv::EncodingRef& encoding, std::string_view name,
                         const std::array<int16_t, 256>& widths);
/* The same for a Type 0 font whose CIDs mean nothing without its program, by the characters that `toUnicode`
 * gives them. A font for ideographs is taken as it is. */
gv::FontRef makeFontForCharacters(PDFont font, const PDCodeReader& toUnicode, std::string_view name);

/* The characters of the Latin glyphs of Arial, Times New Roman and Courier New by their index, which is the
 * same in all versions of those fonts. */
CMapRef charactersOfCoreFontGlyphs();

/* The first character of the text that a CMap has for a two-byte code; 0 for none. */
char32_t characterOfCode(const PDCodeReader& texts, uint16_t code);

gv::FontRef GVFontMakeRenamedCopy(const gv::FontRef& font, std::string_view name);
/* With thicker strokes, under the font's name with ",Bold" appended. */
gv::FontRef makeBoldCopy(const gv::FontRef& font);
/* Under the font's name, or `name` when it has none, behind a tag of the PDFont's document. */
gv::FontRef GVFontMakeTaggedCopy(const gv::FontRef& font, std::string_view name, PDFont owner);

/* The `skew` that imitates the italic angle of a font; that of 13 degrees when it has none. */
float PDFontGetSyntheticSkew(PDFont font);

}  // namespace tovk
