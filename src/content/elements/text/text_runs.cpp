/* The exported getters and setters for one run or character of a text element. */
#include "content/elements/inheritance.h"
#include "content/elements/text/text.h"

using namespace tovk;

namespace {

// The pointer is borrowed from the element's list of runs; no reference is passed on.
PDETextItem itemOf(PDEText text, uint32_t flags, int32_t index) {
  const TextAddress address = locate(checked(text), flags, index);
  return text->runs[address.run].get();
}

// With kPDETextRun the span is the whole run, otherwise one character, whose length is the
// distance to the next character's offset: for two-byte codes, character 2 gives offset 4 and
// length 2. The span refers to the run and must not outlive it.
TextSpan spanOf(PDEText text, uint32_t flags, int32_t index) {
  const TextAddress address = locate(checked(text), flags, index);
  const PDETextItemRec& item = *text->runs[address.run];
  if (flags & kPDETextRun) return {item, 0, item.codes.size()};
  const size_t offset = item.offsetOf(address.character);
  return {item, offset, item.offsetOf(address.character + 1) - offset};
}

/* The wasSetFlags that do not belong to a parameter that is folded into the text matrix. */
constexpr uint32_t flagsOfUnitSize =
    kPDECharSpacingWasSet | kPDEWordSpacingWasSet | kPDERenderModeWasSet | inheritsUnset;

/* Returns the text state to use once font size, horizontal scale and rise are folded into the text matrix:
 * size 1, with the spacings divided by the old size. */
ExactTextState PDETextItemGetNormalizedState(const ExactTextState& state) {
  ExactTextState unit = PDETextDefaultState;
  unit.wasSetFlags = state.wasSetFlags & flagsOfUnitSize;
  unit.renderMode = state.renderMode;
  // Leaves the spacings at 0, as there is no size to divide by.
  if (state.fontSize == 0) return unit;
  // At size 12 a spacing of 3 becomes 0.25, which the matrix, now scaled by 12, enlarges to 3
  // again.
  unit.charSpacing = state.charSpacing / state.fontSize;
  unit.wordSpacing = state.wordSpacing / state.fontSize;
  return unit;
}

void PDETextItemSetTextMatrixNormalized(PDETextItemRec& item, const PDEDoubleMatrix& matrix) {
  // The font matrix has to be taken from the old state, so the state is normalized only
  // afterwards. In the other order `em` would be the identity, and positioned glyphs would lose
  // their rise.
  PDETextItemSetPlacement(item, fontMatrixOf(item.tstate), matrix);
  item.tstate = PDETextItemGetNormalizedState(item.tstate);
  item.tstate.wasSetFlags &= inheritsUnset;
}

/* Sets the run's text state. Font size, horizontal scale and rise of the old state are first folded into
 * the run's matrix, unless `state` is null. */
void PDETextItemSetTextStateNormalized(PDETextItemRec& item, const PDETextState* state, size_t size) {
  // The client's numbers are compared with the normalized state, because that is what
  // PDETextGetTextState reports. It is computed before the run changes.
  const ExactTextState given = textStateFromClient(state, size, PDETextItemGetNormalizedState(item.tstate));
  // For a null `state` the matrix keeps its value and the old size is dropped rather than folded
  // in. Otherwise a new size multiplies the folded one: a run of size 12 that is given size 2
  // shows at 24.
  const PDEDoubleMatrix em = state ? fontMatrixOf(item.tstate) : identityMatrix;
  PDETextItemSetPlacement(item, em, em * item.matrixAt(0));
  item.tstate = given;
  item.tstate.wasSetFlags &= flagsOfUnitSize;
}

PDEDoublePoint advanceOf(const TextSpan& span, uint32_t flags) {
  const PDETextItemRec& item = span.item;
  // The stacked advance applies just to a run of a single character whose offsets were not parsed
  // from a content stream; other runs use the font's widths.
  const bool isStacked = item.font->stacksGlyphs() && !item.placement.hasPlacement && item.charCount() == 1;
  const PDEDoublePoint advance = isStacked ? stackedAdvance(item.tstate) : span.advance();
  // Maps as a vector, so the translation of the text matrix does not enter into the advance.
  return flags & kPDETextPageSpace ? item.placement.textMatrix.mapVector(advance) : advance;
}

}  // namespace

int32_t PDETextGetNumBytes(PDEText text, uint32_t flags, int32_t index) {
  return PDETextGetText(text, flags, index, nullptr);
}

int32_t PDETextGetText(PDEText text, uint32_t flags, int32_t index, void* buffer) {
  return edge([&] {
    const std::string_view codes = spanOf(text, flags, index).codes();
    // No terminator is added, and the buffer's size is not passed in: it must hold the number of
    // bytes that PDETextGetNumBytes returns for the same arguments.
    if (buffer) codes.copy(static_cast<char*>(buffer), codes.size());
    return checkedCast<int32_t>(codes.size());
  });
}

PDEFont PDETextGetFont(PDEText text, uint32_t flags, int32_t index) {
  return edge([&] { return itemOf(text, flags, index)->font.get(); });
}

void PDETextRunSetFont(PDEText text, int32_t run, PDEFont font) {
  // Like the other setters here, passes kPDETextRun, so `run` counts runs and the change affects
  // all characters of that run.
  edge([&] { PDETextItemSetFont(itemOf(text, kPDETextRun, run), font); });
}

void PDETextGetGState(PDEText text, uint32_t flags, int32_t index, PDEGraphicState* state, uint32_t size) {
  edge([&] { PDETextItemGetGState(itemOf(text, flags, index), state, size); });
}

void PDETextRunSetGState(PDEText text, int32_t run, const PDEGraphicState* state, uint32_t size) {
  edge([&] { PDETextItemSetGState(itemOf(text, kPDETextRun, run), state, size); });
}

// Gives the state as stored, with its real font size. It belongs with PDETextGetMatrix, which
// leaves the font matrix out.
void PDETextGetState(PDEText text, uint32_t flags, int32_t index, PDETextState* state, uint32_t size) {
  edge([&] { PDETextItemGetTextState(itemOf(text, flags, index), state, size); });
}

void PDETextRunSetState(PDEText text, int32_t run, const PDETextState* state, uint32_t size) {
  edge([&] { PDETextItemSetTextState(itemOf(text, kPDETextRun, run), state, size); });
}

void PDETextGetMatrix(PDEText text, uint32_t flags, int32_t index, BXFixedMatrix* matrix) {
  edge([&] {
    const TextSpan span = spanOf(text, flags, index);
    required(matrix) = PDEMatrixToFixed(span.item.matrixAt(span.offset));
  });
}

void PDETextRunSetMatrix(PDEText text, int32_t run, const BXFixedMatrix* matrix) {
  edge([&] { PDETextItemSetTextMatrix(itemOf(text, kPDETextRun, run), matrix); });
}

// Gives the state at size 1, to be used with PDETextGetTextMatrix. Combined with PDETextGetMatrix,
// the font size would be missing.
void PDETextGetTextState(PDEText text, uint32_t flags, int32_t index, PDETextState* state, uint32_t size) {
  edge(
      [&] { giveTextState(PDETextItemGetNormalizedState(itemOf(text, flags, index)->tstate), state, size); });
}

void PDETextRunSetTextState(PDEText text, int32_t run, const PDETextState* state, uint32_t size) {
  edge([&] { PDETextItemSetTextStateNormalized(*itemOf(text, kPDETextRun, run), state, size); });
}

void PDETextGetTextMatrix(PDEText text, uint32_t flags, int32_t index, BXFixedMatrix* matrix) {
  edge([&] {
    const TextSpan span = spanOf(text, flags, index);
    // Includes size, scale and rise: at size 12 and scale 100, an identity text matrix is returned
    // with 12 on its diagonal.
    required(matrix) = PDEMatrixToFixed(fontMatrixOf(span.item.tstate) * span.item.matrixAt(span.offset));
  });
}

void PDETextRunSetTextMatrix(PDEText text, int32_t run, const BXFixedMatrix* matrix) {
  edge([&] {
    const PDETextItem item = itemOf(text, kPDETextRun, run);
    // `present` includes the font matrix, since the client's matrix replaces that product and not
    // the text matrix alone.
    const PDEDoubleMatrix present = fontMatrixOf(item->tstate) * item->matrixAt(0);
    PDETextItemSetTextMatrixNormalized(*item, PDEMatrixFromFixed(required(matrix), present));
  });
}

void PDETextGetStrokeMatrix(PDEText text, uint32_t flags, int32_t index, BXFixedMatrix* matrix) {
  edge([&] {
    // The result is not needed; the call is made for the checks that finding the run involves.
    itemOf(text, flags, index);
    required(matrix) = fixedIdentity;
  });
}

// Ignores its arguments; PDETextGetStrokeMatrix returns the identity regardless.
void PDETextRunSetStrokeMatrix(PDEText, int32_t, const BXFixedMatrix*) {}

void PDETextGetAdvance(PDEText text, uint32_t flags, int32_t index, BXFixedPoint* advance) {
  edge([&] { required(advance) = PDEPointToFixed(advanceOf(spanOf(text, flags, index), flags)); });
}

void PDETextGetAdvanceWidth(PDEText text, uint32_t flags, int32_t index, BXFixedPoint* advance) {
  edge([&] {
    const TextSpan span = spanOf(text, flags, index);
    // Dividing by the font matrix gives the advance in units of the em: 6 at size 12 and scale 100
    // becomes 0.5. Page space is left as it is, and so is an advance whose font matrix has no
    // inverse, such as at size 0.
    const auto toUnitSize =
        flags & kPDETextPageSpace ? identityMatrix : fontMatrixOf(span.item.tstate).inverse();
    required(advance) =
        PDEPointToFixed(toUnitSize.value_or(identityMatrix).mapVector(advanceOf(span, flags)));
  });
}

void PDETextGetBBox(PDEText text, uint32_t flags, int32_t index, BXFixedRect* box) {
  // The same `flags` select the run or character and the kind of bounds.
  edge([&] { required(box) = PDETextItemGetBBox(spanOf(text, flags, index), flags); });
}

void PDETextGetQuad(PDEText text, uint32_t flags, int32_t index, BXFixedQuad* quad) {
  edge([&] { required(quad) = PDETextItemGetQuad(spanOf(text, flags, index), flags); });
}

BXBool PDETextIsAtPoint(PDEText text, uint32_t flags, int32_t index, BXFixedPoint point) {
  // Tests a rectangle of zero size. The hit is against the bounding box, so a point between the
  // strokes of a letter counts too.
  return PDETextIsAtRect(text, flags, index, {point.h, point.v, point.h, point.v});
}

BXBool PDETextIsAtRect(PDEText text, uint32_t flags, int32_t index, BXFixedRect rect) {
  return edge([&] {
    const BXFixedRect box = PDETextItemGetBBox(spanOf(text, flags, index), flags);
    // Lets the client give the corners in any order; `rect` is a copy, so the caller's value does
    // not change.
    BXFixedRectNormalize(&rect);
    return BXFixedRectOverlap(&rect, &box);
  });
}
