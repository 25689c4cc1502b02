/* Writes text. A text object (BT ... ET) stays open until an operator is needed that is not allowed inside
 * it. Consecutive strings are joined into one. */
#include "content/elements/inheritance.h"
#include "content/writer/writer.h"

namespace tovk {
namespace {

// Limits joining, in bytes, not the length of a single piece: a longer piece is still written
// whole.
constexpr size_t longestJoinedString = 127;

struct TextParameter {
  uint32_t bit;
  double ExactTextState::* field;
  std::string_view name;
};

// The render mode is not in this table because it is an enum written as an integer;
// ownTextParameters and writeTextState treat it separately.
constexpr TextParameter textParameters[] = {{kPDECharSpacingWasSet, &ExactTextState::charSpacing, "Tc "},
                                            {kPDEWordSpacingWasSet, &ExactTextState::wordSpacing, "Tw "},
                                            {kPDETextRiseWasSet, &ExactTextState::textRise, " Ts "},
                                            {kPDEHScaleWasSet, &ExactTextState::hScale, " Tz "}};

Painting paintingOf(const PDETextItemRec& item) {
  Painting painting = {.state = item.gstate.get(), .text = &item.tstate};
  if (item.tstate.renderMode != TextRenderMode::stroke) painting.parameters |= fillParameters;
  if (strokes(item.tstate)) painting.parameters |= strokeParameters;
  // The glyphs of a Type 3 font are content streams that take over the graphics state in force
  // when they are shown, so parameters that the text itself does not use can still matter.
  if (item.font->subtype == atoms::Type3) painting.passedOn = inheritedParameters;
  return painting;
}

// True if the second run can follow without another beginPainting. Font size, spacing and position
// may differ, since writeRun handles those.
bool needsSamePainting(const PDETextItemRec& a, const PDETextItemRec& b) {
  return a.gstate == b.gstate && a.font == b.font && a.tstate.renderMode == b.tstate.renderMode &&
         ownTextParameters(a.tstate) == ownTextParameters(b.tstate);
}

// With an identity encoding each code has two bytes, so 3 bytes end inside a code and 4 do not.
bool endsInsideCode(const PDEFontRec& font, std::string_view codes) {
  if (!font.isMultiByte()) return false;
  return font.reader.isIdentity() ? codes.size() % 2 != 0 : font.reader.completeLength(codes) != codes.size();
}

}  // namespace

// Returns the bits of the parameters that the state fixes itself instead of leaving them to be
// inherited. Without inheritsUnset that is all of them. Otherwise a value that differs from the
// default counts as fixed even if its flag is missing.
uint32_t ownTextParameters(const ExactTextState& state) {
  if (!(state.wasSetFlags & inheritsUnset)) return ~0u;
  uint32_t own = state.wasSetFlags;
  for (const TextParameter& parameter : textParameters)
    if (state.*parameter.field != PDETextDefaultState.*parameter.field) own |= parameter.bit;
  return state.renderMode != TextRenderMode::fill ? own | kPDERenderModeWasSet : own;
}

bool hasMaskMatrix(const PDETextRec& text) {
  return std::ranges::any_of(text.runs, [](const TextItemRef& run) {
    return run->gstate && run->gstate->extGState && run->gstate->extGState->maskMatrix != identityMatrix;
  });
}

// Runs with glyph data never match, because their glyph positions are not compared here.
bool showSame(const PDETextItemRec& a, const PDETextItemRec& b) {
  return !a.glyphs && !b.glyphs && !a.codes.empty() && a.codes == b.codes && a.font == b.font &&
         a.tstate == b.tstate && a.placement == b.placement;
}

void PDEContentWriterState::writeText(const PDETextRec& text, TextUse use,
                                      std::span<const TextItemRef> clipping) {
  const PDETextItemRec* previous = nullptr;
  for (const TextItemRef& item : text.runs) {
    // A run without codes still matters if it carries Unicode values, which go out as an
    // ActualText span around nothing.
    if (item->codes.empty() && !(item->glyphs && !item->glyphs->unicodes.empty())) continue;
    ExactTextState state = item->tstate;
    if (use == TextUse::clip)
      state.renderMode = TextRenderMode::clip;
    else if (!previous || !needsSamePainting(*previous, *item))
      beginPainting(paintingOf(*item), identityMatrix, OwnLevel::ifNeeded);
    // Merges painting and clipping into one showing of the text. `clipping` is consumed from the
    // front, so its runs must come in the order in which they are painted. The PDF modes 4 to 7
    // are 0 to 3 with clipping added: fill, 0, becomes 4.
    if (!clipping.empty() && showSame(*item, *clipping.front())) {
      state.renderMode = static_cast<TextRenderMode>(static_cast<int>(state.renderMode) + firstClippingMode);
      clipping = clipping.subspan(1);
    }
    writeRun(*item, state);
    previous = item.get();
  }
}

void PDEContentWriterState::writeRun(const PDETextItemRec& item, const ExactTextState& state) {
  beginText();
  if (item.font != tracked_.font || state.fontSize != tracked_.text.fontSize) {
    afterShowing()
        .name(names_.PDEContentGetResourceName(*item.font))
        .number(state.fontSize, textStateDecimals)
        .line("Tf");
    // Change the tracked font only after afterShowing(), which writes the pending codes in the
    // form that the previous font needs.
    tracked_.font = item.font;
    tracked_.text.fontSize = state.fontSize;
  }
  writeTextState(state, true);
  PDEFontCodeUseRecord(doc_, *item.font, item.codes);
  if (!item.glyphs) return writePiece(item, item.placement, item.codes);

  const PDEGlyphData& glyphs = *item.glyphs;
  if (!glyphs.unicodes.empty()) writeActualText(glyphs.unicodes);
  PDETextPlacement placement = item.placement;
  size_t start = 0;
  // Cuts the run before each glyph that has a position of its own; a zero position means that the
  // glyph just follows. With 6 bytes of codes, offsets 0, 2, 4 and a position only for the third
  // glyph, bytes 0 to 3 are one piece and bytes 4 to 5 the next. The clamp keeps the pieces in
  // order and within the codes if an offset runs backwards or past the end.
  for (size_t i = 0; i < glyphs.glyphPositions.size(); ++i) {
    const PDEDoublePoint position = glyphs.glyphPositions[i];
    if (position == PDEDoublePoint{}) continue;
    const size_t end = std::clamp<size_t>(glyphs.glyphOffsets[i], start, item.codes.size());
    writePiece(item, placement, std::string_view(item.codes).substr(start, end - start));
    placement = {withOrigin(item.placement.textMatrix, position)};
    start = end;
  }
  writePiece(item, placement, std::string_view(item.codes).substr(start));
  if (!glyphs.unicodes.empty()) afterShowing().line("EMC ");
}

/* Writes the text parameters that differ from the tracked ones. With `forced`, it also writes those that
 * this stream has not set yet. In a form, `forced` is ignored: a parameter is written at its first use
 * unless the form inherits it. */
void PDEContentWriterState::writeTextState(const ExactTextState& state, bool forced) {
  ExactTextState& present = tracked_.text;
  uint32_t firstUse = forced ? ~0u : 0;
  if (inheritsState_) firstUse = ownTextParameters(state);
  // What this stream has already set is no longer a first use, and is written again only when its
  // value changes.
  firstUse &= ~present.wasSetFlags;
  for (const auto& [bit, field, name] : textParameters) {
    if (!(firstUse & bit) && state.*field == present.*field) continue;
    afterShowing().number(state.*field, textStateDecimals).text(name);
    present.*field = state.*field;
    present.wasSetFlags |= bit;
  }
  if (!(firstUse & kPDERenderModeWasSet) && state.renderMode == present.renderMode) return;
  afterShowing().integer(static_cast<int32_t>(state.renderMode)).text("Tr ");
  present.renderMode = state.renderMode;
  present.wasSetFlags |= kPDERenderModeWasSet;
}

// Opens a marked-content span whose text is UTF-16BE after a byte order mark. Characters from
// 0x10000 up become surrogate pairs: 0x1F600 gives 0xF600 >> 10 = 0x3D, hence D83D, and its low
// ten bits 0x200 give DE00. The caller must close the span with EMC.
void PDEContentWriterState::writeActualText(std::span<const uint32_t> unicodes) {
  String utf16 = "\xFE\xFF";
  const auto put = [&](uint32_t unit) {
    utf16.append({static_cast<char>(unit >> 8), static_cast<char>(unit)});
  };
  for (uint32_t character : unicodes) {
    constexpr uint32_t firstOfPairs = 0x10000, highSurrogate = 0xD800, lowSurrogate = 0xDC00, tenBits = 0x3FF;
    if (character >= firstOfPairs) put(highSurrogate | ((character - firstOfPairs) >> 10 & tenBits));
    put(character >= firstOfPairs ? lowSurrogate | (character & tenBits) : character);
  }
  afterShowing().text("/Span<</ActualText").PDEWriteBufPutHexString(utf16).line(">> BDC ");
}

/* Moves to `placement` and shows `codes`: a whole run, or the part of one between two positioned glyphs. */
void PDEContentWriterState::writePiece(const PDETextItemRec& item, const PDETextPlacement& placement,
                                       std::string_view codes) {
  if (codes.empty()) return;
  const PDEFontRec& font = *item.font;
  const PDEDoubleMatrix em = fontMatrixOf(item.tstate);
  writeMove(moveCursor(cursor_, {.placement = placement,
                                 .unit = font.isVertical ? em.d : em.a,
                                 .vertical = font.isVertical,
                                 .afterText = inArray_ || !pendingCodes_.empty(),
                                 .extraDecimals = inheritsState_ ? 2 : 0}));
  // With 100 bytes pending, a piece of 40 would make 140, so the 100 are written first and the 40
  // start a new string.
  if (pendingCodes_.size() + codes.size() > longestJoinedString) writePendingString();
  pendingCodes_ += codes;
  /* End the string after an incomplete code, which would otherwise consume a byte of the next string. */
  if (endsInsideCode(font, codes)) writePendingString();
  // Advance the pen by the font's widths, so that a next piece starting right there needs no move
  // and joins the pending string.
  cursor_.pen = cursor_.pen + PDETextCodesAdvance(font, item.tstate, codes);
}

void PDEContentWriterState::writeMove(const TextMove& move) {
  if (move.setsMatrix) afterShowing().matrix(cursor_.matrix, move.matrixDecimals).line("Tm");
  if (move.line && move.line->x != 0) {
    afterShowing().number(move.line->x, move.lineDecimals).number(move.line->y, move.lineDecimals).line("Td");
  } else if (move.line && tracked_.leading == -move.line->y) {
    // T* repeats the last TD: after "0 -12 TD" the leading is 12, and another move by -12 straight
    // down takes this branch.
    afterShowing().line("T*");
  } else if (move.line) {
    afterShowing().text("0 ").number(move.line->y, move.lineDecimals).line("TD");
    tracked_.leading = -move.line->y;
  }
  if (move.adjustment == 0) return;
  // Set inArray_ before writing the pending string, which would otherwise be ended with its own Tj
  // instead of becoming an element of the array.
  if (!std::exchange(inArray_, true)) out_.text("[");
  writePendingString();
  out_.bareNumber(move.adjustment, adjustmentDecimals);
}

void PDEContentWriterState::writePendingString() {
  if (pendingCodes_.empty()) return;
  if (tracked_.font->isMultiByte())
    out_.PDEWriteBufPutHexString(pendingCodes_);
  else
    out_.PDEWriteBufPutString(pendingCodes_);
  if (!inArray_) out_.line("Tj");
  pendingCodes_.clear();
}

// Operators other than strings and TJ numbers must go through here, so that they land after the
// text shown so far. The last string is written while inArray_ still holds, as it belongs inside
// the array.
ContentTokens& PDEContentWriterState::afterShowing() {
  writePendingString();
  if (std::exchange(inArray_, false)) out_.line("]TJ");
  return out_;
}

void PDEContentWriterState::beginText() {
  if (std::exchange(inText_, true)) return;
  out_.line("BT");
  // BT resets the text matrix, so the cursor starts afresh. Clearing the font makes the next run
  // write a Tf; the other tracked parameters persist across text objects.
  cursor_ = {};
  tracked_.font = nullptr;
  procSets_ |= textProcSet;
}

/* True after text in a font that lacks widths. Only the viewer knows where such text ends, so text that
 * follows on its line stays in place only if the text object is kept open. */
bool PDEContentWriterState::penIsUnknown() const {
  return inText_ && tracked_.font && tracked_.font->lacksWidths();
}

// Does nothing if no text object is open. Otherwise pending text is written before the ET.
void PDEContentWriterState::endText() {
  if (std::exchange(inText_, false)) afterShowing().line("ET");
}

}  // namespace tovk
