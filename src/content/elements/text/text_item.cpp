/*
 * Measures, places and edits single runs of text, and offers these operations to clients through
 * exported functions. The geometry rests on matrixAt, which combines the run's placement, the
 * glyphs that have positions of their own and the advance of the codes before a byte. Extents are
 * computed in text space relative to the start of a span, then mapped to user space with that
 * matrix. Code that discards glyph positions or replaces the placement has to read matrixAt first,
 * because the start of the run may depend on both.
 */
#include "content/elements/text/text_item.h"

#include "content/fonts/font_source.h"
#include "tovk/pde/elements.h"

using namespace tovk;

// The last explicit position at or before `offset` replaces the translation, and only the codes
// after it add their advance. With glyphs at bytes 0, 1 and 2, of which only the second has a
// position, matrixAt(2) is that position plus the advance of byte 1. The loop stops at the first
// larger offset, so glyphOffsets must be ascending.
PDEDoubleMatrix PDETextItemRec::matrixAt(size_t offset) const {
  PDEDoubleMatrix matrix = PDEMatrixTranslate(placement.textMatrix, placement.origin());
  size_t start = 0;
  for (size_t i = 0; glyphs && i < glyphs->glyphOffsets.size() && glyphs->glyphOffsets[i] <= offset; ++i) {
    // Taking (0, 0) for a real point would throw the rest of the run to the origin of user space.
    if (glyphs->glyphPositions[i] == PDEDoublePoint{}) continue;
    matrix = withOrigin(matrix, glyphs->glyphPositions[i]);
    start = glyphs->glyphOffsets[i];
  }
  return PDEMatrixTranslate(matrix, TextSpan{*this, start, offset - start}.advance());
}

namespace {

/* Returns the bounds of the area that `box` sweeps when it is moved by `by`. */
PDEDoubleRect stretch(const PDEDoubleRect& box, PDEDoublePoint by) {
  // A negative component moves the low edge, a positive one the high edge: x from 0 to 10, moved
  // by -4, gives -4 to 10.
  return {box.x0 + std::min(by.x, 0.0), box.y0 + std::min(by.y, 0.0), box.x1 + std::max(by.x, 0.0),
          box.y1 + std::max(by.y, 0.0)};
}

/* Returns the extent of a row of glyphs, in which each follows the previous one by its advance. The extent
 * is in text space, relative to the origin of the first glyph. */
PDEDoubleRect extentOfRow(const TextSpan& span, uint32_t flags) {
  const PDEFontRec& font = *span.item.font;
  const PDEDoubleRect ordinary =
      font.isVertical ? PDEDoubleRect{-500, -1000, 500, 0} : PDEDoubleRect{0, -250, 0, 1000};
  // Glyph boxes are in thousandths of the em, hence the factor 0.001 before the font matrix, which
  // adds size, scale and rise.
  const PDEDoubleMatrix toText = PDEDoubleMatrix{0.001, 0, 0, 0.001, 0, 0} * fontMatrixOf(span.item.tstate);
  PDEDoubleRect box = font.glyphBox();
  if (flags & textCoversLine)
    box = {std::min(box.x0, ordinary.x0), std::min(box.y0, ordinary.y0), std::max(box.x1, ordinary.x1),
           std::max(box.y1, ordinary.y1)};
  if (!(flags & kPDETextGetBounds)) {
    // The box is flattened to a line through the first glyph's origin, so that sweeping it by the
    // full advance covers that advance and no more.
    const PDEDoubleRect edge =
        font.isVertical ? PDEDoubleRect{box.x0, 0, box.x1, 0} : PDEDoubleRect{0, box.y0, 0, box.y1};
    return stretch(toText.map(edge), span.advance());
  }
  // Here the whole box is swept, but only as far as the origin of the last glyph. For three
  // one-byte codes lastCode ends as 2, so the sweep is the advance of the first two; using all
  // three would add a glyph's width too much.
  size_t lastCode = 0;
  for (std::string_view rest = span.codes(); !rest.empty(); font.next(rest))
    lastCode = span.length - rest.size();
  return stretch(toText.map(box), TextSpan{span.item, span.offset, lastCode}.advance());
}

/* Like extentOfRow, but the span may contain glyphs with an explicit position. Each such glyph begins a
 * new row; the result is the union of the rows' extents. */
PDEDoubleRect extentOf(const TextSpan& span, uint32_t flags) {
  const PDETextItemRec& item = span.item;
  if (!item.glyphs) return extentOfRow(span, flags);
  // Explicit positions are in user space, while rows are joined in the text space of the span's
  // start.
  const PDEDoubleMatrix toSpan = item.matrixAt(span.offset).inverse().value_or(identityMatrix);
  PDEDoubleRect all = {};
  size_t end = span.offset + span.length;
  const auto add = [&](size_t start, PDEDoublePoint origin) {
    const PDEDoubleRect row = withOrigin({}, origin).map(extentOfRow({item, start, end - start}, flags));
    // `end` still has its initial value only until a row has been added. The first row must
    // replace `all`, or the empty rectangle at (0, 0) would be joined in.
    const bool isFirst = end == span.offset + span.length;
    all = isFirst ? row
                  : PDEDoubleRect{std::min(all.x0, row.x0), std::min(all.y0, row.y0),
                                  std::max(all.x1, row.x1), std::max(all.y1, row.y1)};
    end = start;
  };
  // Going backwards, each row ends where the row added before it starts.
  for (size_t i = item.glyphs->glyphOffsets.size(); i-- > 0;) {
    const size_t start = item.glyphs->glyphOffsets[i];
    const PDEDoublePoint position = item.glyphs->glyphPositions[i];
    // A position exactly at span.offset is left out, since matrixAt(span.offset) already contains
    // it; the call after the loop covers that row with origin (0, 0).
    if (start > span.offset && start < end && position != PDEDoublePoint{}) add(start, toSpan.map(position));
  }
  add(span.offset, {});
  return all;
}

/* Replaces `length` bytes of the codes: removes them, or overwrites them with as many. Glyphs that have
 * positions of their own keep them. */
void replaceCodes(PDETextItemRec& item, size_t offset, size_t length, std::string_view codes) {
  const auto before = std::exchange(item.glyphs, nullptr);
  item.codes.replace(offset, length, codes);
  if (!before) return;
  // The new data has no unicodes, so an edited run no longer carries a replacement text.
  item.glyphs = std::make_unique<PDEGlyphData>();
  for (std::string_view rest = item.codes; !rest.empty(); item.font->next(rest)) {
    const size_t start = item.codes.size() - rest.size();
    // Maps an offset in the new codes back to the old ones. If byte 1 of three is removed, the
    // code now at 1 was at 1 - 0 + 1 = 2 and takes the position from there.
    const size_t formerStart = start < offset + codes.size() ? start : start - codes.size() + length;
    const auto found = std::ranges::lower_bound(before->glyphOffsets, formerStart);
    if (found == before->glyphOffsets.end() || *found != formerStart) continue;
    item.glyphs->glyphOffsets.push_back(static_cast<uint32_t>(start));
    item.glyphs->glyphPositions.push_back(
        before->glyphPositions[static_cast<size_t>(found - before->glyphOffsets.begin())]);
  }
}

// Splitting offsets 0, 2, 4 at 2 leaves 0 in the head and gives the tail 0 and 2, counted from its
// own first byte. The unicodes go to the tail alone, so that they are not written twice.
void splitGlyphs(const PDEGlyphData& glyphs, size_t offset, PDETextItemRec& head, PDETextItemRec& tail) {
  head.glyphs = std::make_unique<PDEGlyphData>();
  tail.glyphs = std::make_unique<PDEGlyphData>();
  tail.glyphs->unicodes = glyphs.unicodes;
  for (size_t i = 0; i < glyphs.glyphOffsets.size(); ++i) {
    const bool inHead = glyphs.glyphOffsets[i] < offset;
    PDEGlyphData& part = inHead ? *head.glyphs : *tail.glyphs;
    part.glyphOffsets.push_back(glyphs.glyphOffsets[i] - static_cast<uint32_t>(inHead ? 0 : offset));
    part.glyphPositions.push_back(glyphs.glyphPositions[i]);
  }
}

}  // namespace

namespace tovk {

PDEDoublePoint PDETextCodesAdvance(const PDEFontRec& font, const ExactTextState& state,
                                   std::string_view codes) {
  // Horizontal scale applies to the spacings as well, but not in vertical writing. A width of 1500
  // at size 12, with three codes, character spacing 1 and scale 50, gives (18 + 3) * 0.5 = 10.5.
  const PDETextMeasure measure = font.measure(codes);
  const double advance = measure.width / 1000 * state.fontSize +
                         static_cast<double>(measure.codes) * state.charSpacing +
                         static_cast<double>(measure.spaces) * state.wordSpacing;
  return font.isVertical ? PDEDoublePoint{0, advance} : PDEDoublePoint{advance * state.hScale / 100, 0};
}

PDEDoublePoint stackedAdvance(const ExactTextState& state) {
  return {0, verticalAdvance * state.fontSize / 1000 + state.charSpacing};
}

BXFixedRect PDETextItemGetBBox(const TextSpan& span, uint32_t flags) {
  const PDETextItemRec& item = span.item;
  // Half the line width lies outside the outline. It is added after mapping, in user space, and
  // without its sign, so that a negative width cannot shrink the box.
  const double reach =
      item.gstate && strokes(item.tstate) ? std::fabs(BXFixedToDouble(item.gstate->lineWidth)) / 2 : 0;
  return toFixedRect(outset(item.matrixAt(span.offset).map(extentOf(span, flags)), reach));
}

BXFixedQuad PDETextItemGetQuad(const TextSpan& span, uint32_t flags) {
  const PDEDoubleRect box = extentOf(span, flags);
  const PDEDoubleMatrix matrix = span.item.matrixAt(span.offset);
  const auto corner = [&](double x, double y) { return PDEPointToFixed(matrix.map(PDEDoublePoint{x, y})); };
  // The order is top left, top right, bottom left, bottom right, as seen in text space. Each
  // corner is mapped separately, so the quad follows rotation and skew, unlike the bounding box.
  return {corner(box.x0, box.y1), corner(box.x1, box.y1), corner(box.x0, box.y0), corner(box.x1, box.y0)};
}

void PDETextItemSetPlacement(PDETextItemRec& item, const PDEDoubleMatrix& em, const PDEDoubleMatrix& matrix) {
  const PDEDoubleMatrix present = item.matrixAt(0);
  // Must be computed before the placement changes. Each positioned glyph is taken from the old run
  // matrix to the new one, including the rise in `em`: with a rise of 5, an identity run matrix
  // and `matrix` equal to `em`, (100, 0) becomes (100, 5). If there is no inverse, the positions
  // stay as they are.
  const std::optional<PDEDoubleMatrix> toText = (em * present).inverse();
  if (item.glyphs && toText)
    for (PDEDoublePoint& position : item.glyphs->glyphPositions)
      if (position != PDEDoublePoint{})
        position = (em * withOrigin(present, position) * *toText * matrix).map(PDEDoublePoint{});
  // The three offsets become zero and hasPlacement false, as `matrix` already includes the origin.
  item.placement = {matrix};
}

TextItemRef PDETextItemCopy(const PDETextItemRec& item, uint32_t flags) {
  TextItemRef copy = PDEObjectCreate<PDETextItemRec>(item.codes, item.font);
  if (!(flags & kPDECopyForClip)) copy->gstate = item.gstate;
  copy->tstate = item.tstate;
  copy->placement = item.placement;
  if (item.glyphs) copy->glyphs = std::make_unique<PDEGlyphData>(*item.glyphs);
  return copy;
}

std::pair<TextItemRef, TextItemRef> PDETextItemSplit(const PDETextItemRec& item, size_t character) {
  const size_t offset = item.offsetOf(character);
  const TextItemRef head = PDETextItemCopy(item, 0), tail = PDETextItemCopy(item, 0);
  head->codes.resize(offset);
  tail->codes.erase(0, offset);
  PDETextPlacement& place = tail->placement;
  // The displacement came before the head, so it is merged into the tail's position and cleared:
  // position 10, displacement 2 and a head advance of 30 give 42 and 0.
  place.textPosition =
      place.textPosition + std::exchange(place.displacement, {}) + TextSpan{item, 0, offset}.advance();
  if (item.glyphs) {
    splitGlyphs(*item.glyphs, offset, *head, *tail);
    // With positioned glyphs the advance from the run's start is not enough, because the tail may
    // follow a glyph placed elsewhere in the head.
    place = {item.matrixAt(offset)};
  }
  return {head, tail};
}

// The view points into the client's memory, so it has to be copied before the call returns to the
// client. A negative length is rejected even if `codes` is null.
std::string_view codesFromClient(const void* codes, int32_t length) {
  require(length >= 0);
  return codes ? std::string_view(static_cast<const char*>(codes), static_cast<size_t>(length))
               : std::string_view();
}

}  // namespace tovk

PDETextItem PDETextItemCreate(const void* codes, int32_t length, PDEFont font, const PDEGraphicState* state,
                              uint32_t stateSize, const PDETextState* textState, uint32_t textStateSize,
                              const BXFixedMatrix* matrix) {
  return edge([&] {
    require(codes && length > 0);
    const String stored = dictionaryCodes(checked(font), codesFromClient(codes, length));
    TextItemRef item = PDEObjectCreate<PDETextItemRec>(stored, FontRef(font));
    if (state) item->gstate = graphicStateFromClient(state, stateSize);
    item->tstate = textStateFromClient(textState, textStateSize);
    item->placement = {PDEMatrixFromFixed(required(matrix))};
    return item.detach();
  });
}

PDEFont PDETextItemGetFont(PDETextItem item) {
  return edge([&] { return checked(item).font.get(); });
}

// The codes and glyph offsets stay, but from now on the new font decides where characters begin
// and how far they advance.
void PDETextItemSetFont(PDETextItem item, PDEFont font) {
  edge([&] { checked(item).font = FontRef(&checked(font)); });
}

void PDETextItemGetGState(PDETextItem item, PDEGraphicState* state, uint32_t size) {
  edge([&] { giveRecord<PDEGraphicState>(required(checked(item).gstate.get()), state, size); });
}

void PDETextItemSetGState(PDETextItem item, const PDEGraphicState* state, uint32_t size) {
  edge([&] { checked(item).gstate = graphicStateFromClient(state, size); });
}

void PDETextItemGetTextState(PDETextItem item, PDETextState* state, uint32_t size) {
  edge([&] { giveTextState(checked(item).tstate, state, size); });
}

void PDETextItemSetTextState(PDETextItem item, const PDETextState* state, uint32_t size) {
  edge([&] {
    ExactTextState& present = checked(item).tstate;
    // Passing the old state lets numbers that the client hands back unchanged keep their full
    // precision.
    present = textStateFromClient(state, size, present);
  });
}

void PDETextItemGetTextMatrix(PDETextItem item, int32_t character, BXFixedMatrix* matrix) {
  edge([&] {
    const size_t offset = checked(item).offsetOf(checkedCast<size_t>(character, err::badParameter));
    required(matrix) = PDEMatrixToFixed(item->matrixAt(offset));
  });
}

void PDETextItemSetTextMatrix(PDETextItem item, const BXFixedMatrix* matrix) {
  edge([&] {
    const PDEDoubleMatrix present = checked(item).matrixAt(0);
    // The identity as `em` means that only the text matrix is replaced; size, scale and rise still
    // apply on top of it.
    PDETextItemSetPlacement(*item, identityMatrix, PDEMatrixFromFixed(required(matrix), present));
  });
}

int32_t PDETextItemGetTextLen(PDETextItem item) {
  return edge([&] { return checkedCast<int32_t>(checked(item).codes.size()); });
}

// The result is the full length even if `buffer` is null, so a client can ask for the size first.
int32_t PDETextItemCopyText(PDETextItem item, void* buffer, uint32_t size) {
  return edge([&] {
    const String& codes = checked(item).codes;
    if (buffer) PDECopyAttrsToBuffer(buffer, size, codes.data(), codes.size());
    return checkedCast<int32_t>(codes.size());
  });
}

void PDETextItemReplaceText(PDETextItem item, const void* codes, int32_t length) {
  edge([&] {
    checked(item);
    const std::string_view replacement = codesFromClient(codes, length);
    // The first glyph may have its own position, which is lost with the glyph data; storing
    // matrixAt(0) beforehand keeps the run's start in place.
    if (item->glyphs) item->placement = {item->matrixAt(0)};
    item->glyphs.reset();
    item->codes = replacement;
  });
}

void PDETextItemReplaceChars(PDETextItem item, int32_t character, const void* codes, int32_t length) {
  edge([&] {
    const size_t offset = checked(item).offsetOf(checkedCast<size_t>(character, err::badParameter));
    const std::string_view replacement = codesFromClient(codes, length);
    // Overwrites as many bytes as are given, starting at the character; `length` counts bytes, not
    // characters.
    replaceCodes(*item, offset, replacement.size(), replacement);
  });
}

void PDETextItemRemoveChars(PDETextItem item, int32_t character, int32_t count) {
  edge([&] {
    checked(item);
    // A count of 0 succeeds whatever `character` is, since this comes before the range check.
    if (count == 0) return;
    require(character >= 0 && count > 0);
    const auto first = static_cast<size_t>(character);
    const size_t offset = item->offsetOf(first), end = item->offsetOf(first + static_cast<size_t>(count));
    // If the first glyph is removed along with its position, a following glyph without one would
    // jump back to the old placement. This makes it start where the removed glyph did.
    if (item->glyphs && offset == 0) item->placement = {item->matrixAt(0)};
    replaceCodes(*item, offset, end - offset, {});
  });
}
