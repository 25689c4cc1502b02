/* Glyphs that a client has laid out, and which characters they stand for. */
#pragma once

#include "content/fonts/font.h"
#include "tovk/pde/glyph_runs.h"

namespace tovk {

/* A glyph in the form that a text run stores: a font and a code. */
struct FontAndCode {
  /* The client's font or, if that is assembled from component fonts, the component that has the glyph. */
  PDEFontRec* font;
  PDEFontCodeUse::value_type code; /* the code and its length in bytes */
};

struct CheckedGlyphs {
  std::span<const PDEGlyphRun> records;
  std::span<const uint32_t> characters;
  Vector<FontAndCode> codes; /* one for each element of `records` */
};

/* Raises badParameter for missing arrays, codes that do not fit the font, and bad indices or characters. */
CheckedGlyphs checkGlyphs(PDEFontRec& font, const PDEGlyphText* given);

/* A cluster is a sequence of glyphs with the characters they stand for. Each cluster that a ToUnicode CMap
 * can express is recorded for its font's CMap. Returns the remaining clusters. */
Vector<PDEGlyphCluster> PDEFontMapGlyphRuns(const CheckedGlyphs& glyphs);

}  // namespace tovk
