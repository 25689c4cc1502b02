/* Reads CFF fonts: alone, or inside an OpenType font. */
#pragma once

#include "fonts/cff/charstring_reader.h"

namespace tovk {

/* A parsed font. It points into the data, which must outlive it. */
struct CffFont : BXAlloc {
  FontTopDict top;
  Vector<FontGlyphInfo> glyphs;
  Vector<T2ParseParams> programs;             /* the subroutines and default widths of each Font DICT */
  std::array<uint16_t, 256> standardGlyphs{}; /* the glyph ID for each code of StandardEncoding; 0 for none */
};

/* Raises badFontProgram for malformed data. If `data` is an OpenType font collection, `font` is the index
 * of the font to read. */
std::unique_ptr<CffFont> CffReadStartFont(ByteSpan data, uint32_t font = 0);

/* Passes every glyph to the callbacks. With `drawAccented` accented glyphs are drawn from their components;
 * otherwise GlyphCallbacks::Accented is called. */
void CffReadIterateGlyphs(const CffFont& font, GlyphCallbacks& glyphs, bool drawAccented);

}  // namespace tovk
