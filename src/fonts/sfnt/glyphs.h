/* The glyphs of a TrueType font, as bytes. */
#pragma once

#include "fonts/sfnt/reader.h"

namespace tovk {

/* Finds the data of each glyph ID in the glyf table. Raises badFontProgram when the glyf, loca and maxp
 * tables are inconsistent. */
class TrueTypeGlyphs {
 public:
  explicit TrueTypeGlyphs(const SfntReadCtx& font);
  size_t size() const { return count_; }
  bool hasLongOffsets() const { return longOffsets_; }
  ByteSpan operator[](size_t glyph) const;

 private:
  size_t offsetOf(size_t i) const;

  ByteSpan data_, offsets_;
  size_t count_;
  bool longOffsets_;
};

/* The glyph IDs of the components of a composite glyph; empty for a simple one. */
Vector<uint16_t> partsOfGlyph(ByteSpan glyph);

/* Returns a flag for each glyph ID: true for the `glyphs` that exist in the font, and for all their
 * components. */
Vector<bool> withParts(const TrueTypeGlyphs& all, Vector<uint16_t> glyphs);

}  // namespace tovk
