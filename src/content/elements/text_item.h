/* A run of text: one string of codes with all that is needed to show it. */
#pragma once

#include "content/elements/graphic_state.h"
#include "content/fonts/font.h"
#include "tovk/pde/text.h"

namespace tovk {

inline constexpr PDETextState PDETextDefaultState = {0, 0, 0, 0, fixedOne, 100 * fixedOne, 0};

/* Modes 4 to 7 are these with clipping, which the model keeps in the clip. */
enum TextRenderMode : int32_t { textFill, textStroke, textFillStroke, textInvisible, textClipOnly = 7 };
inline bool strokes(const PDETextState& state) {
  return state.renderMode == textStroke || state.renderMode == textFillStroke;
}

/* Where a run begins. The offsets are in text space, and keep apart what the operators of a content stream
 * do, so that the writer can do the same without relying on the widths of the font. */
struct PDETextPlacement {
  PDEDoubleMatrix textMatrix;
  PDEDoublePoint lineStart;    /* Td and its kin */
  PDEDoublePoint textPosition; /* from there, by what was shown on the line before */
  PDEDoublePoint displacement; /* from there, by numbers of a TJ array */
  bool hasPlacement = false;   /* the offsets come from a content stream */

  PDEDoublePoint origin() const { return lineStart + textPosition + displacement; }
};

/* Of runs whose glyphs a client has placed one by one. */
struct PDEGlyphData : BXAlloc {
  Vector<uint32_t> glyphOffsets;         /* where each glyph begins in the codes */
  Vector<PDEDoublePoint> glyphPositions; /* in the space of the content; (0, 0): behind the glyph before */
  Vector<uint32_t> unicodes;             /* written as ActualText, unless empty */
};

/* In text space. */
PDEDoublePoint PDETextCodesAdvance(const PDEFontRec& font, const PDETextState& state, std::string_view codes);
/* The same for one glyph of a font that stacks its glyphs. */
PDEDoublePoint stackedAdvance(const PDETextState& state);
/* The matrix with its origin at a point of the content. */
inline PDEDoubleMatrix withOrigin(const PDEDoubleMatrix& m, PDEDoublePoint origin) {
  return {m.a, m.b, m.c, m.d, origin.x, origin.y};
}
/* From the em square to text space. */
PDEDoubleMatrix fontMatrixOf(const PDETextState& state);

}  // namespace tovk

struct PDETextItemRec final : PDEObjectRec {
  static constexpr PDEType kind = kPDETextItem;
  PDETextItemRec(std::string_view codes, tovk::FontRef font)
      : PDEObjectRec(kind), codes(codes), font(std::move(font)) {}

  size_t charCount() const { return tovk::PDEFontCountCodes(*font, codes); }
  /* Raises badParameter beyond the end. */
  size_t offsetOf(size_t character) const { return tovk::PDEFontCodeOffset(*font, codes, character); }
  /* The text matrix with its origin at a byte of the codes. */
  tovk::PDEDoubleMatrix matrixAt(size_t offset) const;

  tovk::String codes;
  tovk::FontRef font;
  tovk::GStateRef gstate; /* null in a clip */
  PDETextState tstate = tovk::PDETextDefaultState;
  tovk::PDETextPlacement placement;
  std::unique_ptr<tovk::PDEGlyphData> glyphs;
};

namespace tovk {

using TextItemRef = PDERef<PDETextItemRec>;

/* Some of a run's codes. */
struct TextSpan {
  const PDETextItemRec& item;
  size_t offset, length; /* in bytes */

  std::string_view codes() const { return std::string_view(item.codes).substr(offset, length); }
  PDEDoublePoint advance() const { return PDETextCodesAdvance(*item.font, item.tstate, codes()); }
};

/* `flags` may have kPDETextGetBounds. */
BXFixedRect PDETextItemGetBBox(const TextSpan& span, uint32_t flags);
BXFixedQuad PDETextItemGetQuad(const TextSpan& span, uint32_t flags);

/* With kPDECopyForClip, without the graphics state. */
TextItemRef PDETextItemCopy(const PDETextItemRec& item, uint32_t flags);
/* Two new runs that look like the one; the second begins with `character`. */
std::pair<TextItemRef, TextItemRef> PDETextItemSplit(const PDETextItemRec& item, size_t character);

/* The arguments of clients: a null state is the default one, and null codes are none. */
PDETextState textStateFromClient(const PDETextState* state, size_t size);
std::string_view codesFromClient(const void* codes, int32_t length);

}  // namespace tovk
