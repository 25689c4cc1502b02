/* Reads CFF fonts: alone, or inside an OpenType font. */
#pragma once

#include "fonts/cff/charstring_reader.h"

namespace tovk {

/* A font as it was found. It points into the data, which must outlive it. */
struct CffFont : BXAlloc {
  FontTopDict top;
  Vector<FontGlyphInfo> glyphs;
  Vector<T2ParseParams> programs;             /* one for each font dictionary */
  std::array<uint16_t, 256> standardGlyphs{}; /* by their codes in the standard encoding; 0 for none */
};

/* Raises badFontProgram for what is no sound CFF font. Of a collection it reads one font. */
std::unique_ptr<CffFont> CffRead(ByteSpan data, uint32_t font = 0);

/* Hands every glyph to the callbacks. Accented glyphs are drawn out of their parts, or just told as such. */
void CffReadIterateGlyphs(const CffFont& font, GlyphCallbacks& glyphs, bool drawAccented);

}  // namespace tovk
