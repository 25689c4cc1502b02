/* Substitutes for a PDFont that is neither embedded nor installed, and renamed copies of fonts. The
 * functions return a null font if no suitable source font exists. */
#pragma once

#include <array>

#include "fonts/codes/code_reader.h"
#include "fonts/records/font.h"
#include "platform/fonts/encoding.h"

namespace tovk {

/* Returns the font's style (flags, stem width, heights, italic angle), derived from its descriptor and its
 * name. */
gv::FontDesc fontDescOf(PDFont font);

/* Returns a faux font: the closest standard font, with every glyph scaled to the PDFont's width for its
 * code. */
gv::FontRef PDFontMakeFauxFont(PDFont font, const gv::EncodingRef& encoding, std::string_view name);
/* Like PDFontMakeFauxFont, but with `widths` for each code, in thousandths of an em. */
gv::FontRef makeFauxFont(PDFont font, const gv::EncodingRef& encoding, std::string_view name,
                         const std::array<int16_t, 256>& widths);
/* Returns a faux font for a Type 0 font whose CIDs are only glyph IDs; `toUnicode` maps them to
 * characters. If those include CJK characters, returns an installed CJK font, unscaled. */
gv::FontRef makeFontForCharacters(PDFont font, const PDCodeReader& toUnicode, std::string_view name);

/* Returns a CMap from CID to Unicode for a Type 0 font that is Arial, Times New Roman or Courier New, and
 * whose CIDs are glyph IDs; null for any other font. The Latin and Cyrillic glyphs of these fonts have the
 * same order in all versions. An embedded program is not looked at, and may have another order. */
CMapRef charactersOfCoreFont(PDFont font);

/* Returns the first Unicode character that `texts` maps a two-byte code to; 0 if unmapped. */
char32_t characterOfCode(const PDCodeReader& texts, uint16_t code);

gv::FontRef GVFontMakeRenamedCopy(const gv::FontRef& font, std::string_view name);
/* Returns a copy with thicker strokes and ",Bold" appended to its name. */
gv::FontRef makeBoldCopy(const gv::FontRef& font);
/* Returns a copy whose name starts with a subset tag unique to `owner`'s document. `name` is used if the
 * font has no name. */
gv::FontRef GVFontMakeTaggedCopy(const gv::FontRef& font, std::string_view name, PDFont owner);

/* Returns the PDRealizedFont::skew for the font's italic angle, or for 13 degrees if that angle is 0. */
float PDFontGetSyntheticSkew(PDFont font);

}  // namespace tovk
