/* Glyphs that a client has laid out, and which characters they stand for. */
#pragma once

#include "content/fonts/font.h"
#include "tovk/pde/glyph_runs.h"

namespace tovk {

/* A glyph as a run of text holds it. */
struct FontAndCode {
  PDEFontRec* font;                /* of a composite font, the component */
  PDEFontCodeUse::value_type code; /* with its length */
};

struct CheckedGlyphs {
  std::span<const PDEGlyphRun> records;
  std::span<const uint32_t> characters;
  Vector<FontAndCode> codes; /* one for each record */
};

/* Raises badParameter for missing arrays, codes that do not fit the font, and bad indices or characters. */
CheckedGlyphs checkGlyphs(PDEFontRec& font, const PDEGlyphText* given);

/* Records in the fonts the glyph-to-character mappings that a ToUnicode CMap can express, and returns the
 * remaining clusters. */
Vector<PDEGlyphCluster> PDEFontMapGlyphRuns(const CheckedGlyphs& glyphs);

}  // namespace tovk
