/* Text as ports receive it: positioned glyphs of one font. The font layer creates it. */
#pragma once

#include <span>

#include "platform/graphics/path.h"
#include "platform/tav/object.h"

namespace tovk::graphics {

class GlyphSource : public TAVObject {
 public:
  /* Gets the outline in ems, y growing downward, for the non-zero winding rule. Returns false when there is
   * none. */
  virtual bool outline(uint32_t glyph, Path& out) = 0;
};

struct Glyph {
  uint32_t id;
  Point origin; /* in user space */
};

/* A non-owning view of a Text. */
struct GlyphRun {
  GlyphSource* font;
  Matrix matrix;
  std::span<const Glyph> glyphs;

  Matrix glyphMatrix(const Glyph& glyph) const {
    return {matrix.a, matrix.b, matrix.c, matrix.d, glyph.origin.x, glyph.origin.y};
  }
};

class Text : public TAVObject {
 public:
  Text(TAVRef<GlyphSource> font, const Matrix& matrix, std::vector<Glyph> glyphs)
      : font(std::move(font)), matrix(matrix), glyphs(std::move(glyphs)) {}

  const TAVRef<GlyphSource> font; /* null for a text that only carries data attached with RegisterInstance */
  const Matrix matrix;            /* from ems to user space; its translation is ignored */
  const std::vector<Glyph> glyphs;

  GlyphRun run() const { return {font.get(), matrix, glyphs}; }
  Matrix glyphMatrix(const Glyph& glyph) const { return run().glyphMatrix(glyph); }
};

using TextRef = TAVRef<Text>;
using TextList = std::vector<TextRef>;

}  // namespace tovk::graphics
