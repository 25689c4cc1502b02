/* The glyphs of a TrueType font, as bytes. */
#pragma once

#include "fonts/sfnt/reader.h"

namespace tovk {

/* Raises badFontProgram where the font's tables do not hold together. */
class TrueTypeGlyphs {
 public:
  explicit TrueTypeGlyphs(const SfntRead& font);
  size_t size() const { return count_; }
  bool wide() const { return wide_; } /* offsets have four bytes */
  ByteSpan operator[](size_t glyph) const;

 private:
  size_t Offset(size_t i) const;

  ByteSpan data_, offsets_;
  size_t count_;
  bool wide_;
};

/* The numbers of the glyphs that a composite glyph is made of. */
Vector<uint16_t> partsOfGlyph(ByteSpan glyph);

/* The listed glyphs below `count`, and all that they are made of. */
Vector<bool> withParts(const TrueTypeGlyphs& all, Vector<uint16_t> glyphs);

}  // namespace tovk
