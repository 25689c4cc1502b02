/* Builds a TrueType font from outlines: a symbol font with up to 256 one-byte codes and no instructions.
 *
 *     TtBuild builder = {info};
 *     TtBuildAddGlyph(builder, code, advance, outline);
 *     Vector<uint8_t> font = TtBuildFinish(builder);
 */
#pragma once

#include <array>

#include "fonts/bytes.h"
#include "platform/graphics/path.h"

namespace tovk {

/* The font-wide values that cannot be computed from the glyphs. The fields are named as in the TrueType
 * tables. */
struct TtBuildInfo {
  uint16_t unitsPerEm = 1000;
  int16_t ascender = 667, descender = -333, lineGap = 32;
  int16_t underlinePosition = -100, underlineThickness = 50;
  int16_t xAvgCharWidth = 478;
  uint16_t usWeightClass = 500, usWidthClass = 5, fsType = 4;
  struct Script {
    int16_t xSize, ySize, xOffset, yOffset;
  } subscript = {700, 650, 0, 138}, superscript = {700, 650, 0, 477};
  int16_t yStrikeoutSize = 50, yStrikeoutPosition = 259;
  uint16_t fsSelection = 0x40;
  int16_t sTypoAscender = 728, sTypoDescender = -210, sTypoLineGap = 150;
  std::array<String, 8> names; /* the strings of the name table, indexed by name ID; empty ones are omitted */
};

/* A font that is being built. Callers set only `info`. All lengths are in font units. */
struct TtBuild {
  struct Box {
    int xMin = 0, yMin = 0, xMax = 0, yMax = 0;
  };
  struct Glyph {
    size_t end; /* the byte offset in `glyf` at which the glyph's data ends */
    uint16_t advance;
    Box box = {};
    size_t points = 0, contours = 0; /* how many of each the outline has */
  };

  TtBuildInfo info;
  Vector<Glyph> glyphs;
  ByteWriter glyf;
  std::array<uint8_t, 256> codes = {}; /* the glyph ID of each code */
};

/* Adds the next glyph. `advance` and `outline` are in font units, with y growing upward. Outer contours must
 * run counterclockwise, as in PostScript fonts; open contours are closed. Raises badFontProgram for numbers
 * that do not fit 16 bits. */
void TtBuildAddGlyph(TtBuild& builder, uint8_t code, double advance, const graphics::Path& outline = {});
/* Maps a further code to the glyph with that ID. */
inline void TtBuildMapCode(TtBuild& builder, uint8_t code, uint8_t glyph) { builder.codes[code] = glyph; }

/* Returns the font program. At least one glyph must have been added. */
Vector<uint8_t> TtBuildFinish(const TtBuild& builder);

}  // namespace tovk
