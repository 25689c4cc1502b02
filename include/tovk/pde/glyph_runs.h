/* Text that the client has laid out itself: glyphs with their positions, and the characters that they stand
 * for. If a glyph always stands for the same characters, they go into the font's ToUnicode CMap. Otherwise
 * the characters are written as ActualText.
 *
 * Give the glyphs in reading order, for Hebrew and Arabic from right to left, with their positions. A word
 * whose glyphs run against its characters becomes one ActualText, which some programs do not read. */
#ifndef TOVK_PDE_GLYPH_RUNS_H
#define TOVK_PDE_GLYPH_RUNS_H

#include "tovk/pde/text.h"

/* One glyph. */
typedef struct PDEGlyphRun {
  /* Its code in the font's encoding, of one or two bytes: with Identity-H the glyph ID. In a font made of
   * component fonts, bits 16 to 23 tell the component. */
  uint32_t code;
  const int16_t* characterIndices; /* into PDEGlyphText.characters */
  int32_t numIndices; /* 0 for a glyph that adds nothing to the text, such as the accent of a letter */
  float x, y;         /* the origin in the space of the content, or (0, 0) to follow the previous glyph */
} PDEGlyphRun;

typedef struct PDEGlyphText {
  const PDEGlyphRun* glyphs;
  int32_t numGlyphs;
  const uint32_t* characters; /* Unicode code points */
  int32_t numCharacters;
} PDEGlyphText;

/* Neighboring glyphs that stand for neighboring characters in a way that the ToUnicode CMap cannot express,
 * such as two glyphs for one character. */
typedef struct PDEGlyphCluster {
  int32_t firstGlyph;
  int32_t numGlyphs;
  int32_t firstCharacter;
  int32_t numCharacters;
} PDEGlyphCluster;

typedef struct PDEGlyphClusterList {
  PDEGlyphCluster* clusters; /* in the order of the glyphs */
  int32_t count;
} PDEGlyphClusterList;

/* Inserts the glyphs as PDETextAdd inserts codes: one run for each cluster, and one for what lies between.
 * `matrix` gives their size, and the origin of a first glyph that has no position. Raises kBXErrBadParameter,
 * and adds nothing, for a code that does not fit the font, a bad index, or a character of 0x200000 or more.
 */
TOVK_API void PDETextAddGlyphs(PDEText text, uint32_t flags, int32_t index, const PDEGlyphText* glyphs,
                               PDEFont font, const PDEGraphicState* state, uint32_t stateSize,
                               const PDETextState* textState, uint32_t textStateSize,
                               const BXFixedMatrix* matrix);

/* For clients that write content streams themselves: adds the glyphs to those that are embedded in any
 * document, and their characters to the ToUnicode CMap. Returns the clusters, for which the client writes
 * ActualText, or NULL when there are none. Free the list with PDEReleaseSpan. Raises as PDETextAddGlyphs
 * does. */
TOVK_API PDEGlyphClusterList* PDEFontAddGlyphs(PDEFont font, const PDEGlyphText* glyphs);
/* Frees the list. NULL is ignored. */
TOVK_API void PDEReleaseSpan(PDEGlyphClusterList* list);

#endif
