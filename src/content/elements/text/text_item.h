/* A run of text: one string of codes with all that is needed to show it. */
#pragma once

#include "content/elements/graphic_state.h"
#include "content/elements/text/text_state.h"
#include "content/fonts/font.h"

namespace tovk {

/* Where a run begins: a text matrix and three offsets in text space. The offsets are kept apart, one for
 * each kind of operator that moves text, so that the writer can repeat those operators without relying on
 * the font's widths. */
struct PDETextPlacement {
  PDEDoubleMatrix textMatrix;
  /* From the origin of text space to the start of the line; set by Td, TD and T*. */
  PDEDoublePoint lineStart;
  PDEDoublePoint textPosition; /* from the start of the line: the advance of earlier text on that line */
  PDEDoublePoint displacement; /* added to `textPosition`: the sum of the TJ numbers just before the run */
  bool hasPlacement = false;   /* true if the offsets were parsed from a content stream */

  PDEDoublePoint origin() const { return lineStart + textPosition + displacement; }
  bool operator==(const PDETextPlacement& other) const = default;
};

/* Per-glyph data of a run whose glyphs a client has positioned individually. */
struct PDEGlyphData : BXAlloc {
  Vector<uint32_t> glyphOffsets; /* the byte offset of each glyph's code in the run's `codes` */
  /* The origin of each glyph, in the user space of the page or form. (0, 0) means that the glyph follows
   * the previous one by its advance. */
  Vector<PDEDoublePoint> glyphPositions;
  /* The characters that the run stands for; written as ActualText, unless empty. */
  Vector<uint32_t> unicodes;
};

/* Returns the advance of `codes`, in text space. */
PDEDoublePoint PDETextCodesAdvance(const PDEFontRec& font, const ExactTextState& state,
                                   std::string_view codes);
/* Returns the advance, in text space, of one glyph of a horizontal font that is used for vertical writing. */
PDEDoublePoint stackedAdvance(const ExactTextState& state);
/* Returns `m` with its translation replaced by `origin`. */
inline PDEDoubleMatrix withOrigin(const PDEDoubleMatrix& m, PDEDoublePoint origin) {
  return {m.a, m.b, m.c, m.d, origin.x, origin.y};
}

}  // namespace tovk

struct PDETextItemRec final : PDEObjectRec {
  static constexpr PDEType kind = kPDETextItem;
  PDETextItemRec(std::string_view codes, tovk::FontRef font)
      : PDEObjectRec(kind), codes(codes), font(std::move(font)) {}

  size_t charCount() const { return tovk::PDEFontCountCodes(*font, codes); }
  /* Returns the byte offset of a character in `codes`. Raises badParameter beyond the end. */
  size_t offsetOf(size_t character) const { return tovk::PDEFontCodeOffset(*font, codes, character); }
  /* Returns the text matrix, translated to the glyph at byte `offset` of the codes. */
  tovk::PDEDoubleMatrix matrixAt(size_t offset) const;

  tovk::String codes;
  tovk::FontRef font;
  tovk::GStateRef gstate; /* null for a run that is part of a clip */
  tovk::ExactTextState tstate;
  tovk::PDETextPlacement placement;
  std::unique_ptr<tovk::PDEGlyphData> glyphs;
};

namespace tovk {

using TextItemRef = PDERef<PDETextItemRec>;

/* Some of a run's codes. */
struct TextSpan {
  const PDETextItemRec& item;
  size_t offset, length; /* in bytes of `item.codes` */

  std::string_view codes() const { return std::string_view(item.codes).substr(offset, length); }
  PDEDoublePoint advance() const { return PDETextCodesAdvance(*item.font, item.tstate, codes()); }
};

/* Both return the bounds of the span, in the user space of the page or form. Along the line, the bounds
 * cover the glyphs' advances; with kPDETextGetBounds in `flags`, they cover the font's bounding box placed
 * at every glyph. */
BXFixedRect PDETextItemGetBBox(const TextSpan& span, uint32_t flags);
/* A further flag of PDETextItemGetBBox: take the font's box for at least as high as ordinary letters. */
inline constexpr uint32_t textCoversLine = 0x80000000;
BXFixedQuad PDETextItemGetQuad(const TextSpan& span, uint32_t flags);

/* Sets the run's matrix to `matrix`, which replaces `em * matrixAt(0)`: `em` is the font matrix if `matrix`
 * is to include it, else the identity. Moves glyphs that have positions of their own too. */
void PDETextItemSetPlacement(PDETextItemRec& item, const PDEDoubleMatrix& em, const PDEDoubleMatrix& matrix);
/* Copies a run. kPDECopyForClip leaves out the graphics state. */
TextItemRef PDETextItemCopy(const PDETextItemRec& item, uint32_t flags);
/* Returns two new runs that together paint the same as `item`; the second begins with `character`. */
std::pair<TextItemRef, TextItemRef> PDETextItemSplit(const PDETextItemRec& item, size_t character);

/* Returns the `length` bytes at `codes`; an empty string if `codes` is null. */
std::string_view codesFromClient(const void* codes, int32_t length);

}  // namespace tovk
