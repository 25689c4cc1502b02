/* The parser's text operators. Each string that is shown becomes a run. */
#include <algorithm>

#include "content/parser/parser.h"

namespace tovk {
ExactTextState& PDEContentParser::changeText(uint32_t wasSet) {
  state_.text.wasSetFlags |= wasSet;
  return state_.text;
}

void PDEContentParser::setFont(KelObj dict, double size) {
  changeText(kPDEFontSizeWasSet).fontSize = size;
  if (state_.font && sameBits(state_.font->kelObj(), dict)) return;
  state_.font = keep(PDEFontCreateFromKelDict(dict));
  if (state_.font->subtype == atoms::Type3) state_.font->inheritResources(resourceChain_);
}

void PDEContentParser::opFont() {
  const double size = operands_.popNumber();
  const String name(operands_.popName());
  if (const auto known = fonts_.find(name); known != fonts_.end()) {
    changeText(kPDEFontSizeWasSet).fontSize = size;
    state_.font = known->second;
    return;
  }
  const KelObj dict = resource(atoms::Font, name);
  require(isDict(dict) || repairs_, err::namedResourceMissing);
  setFont(isDict(dict) ? dict : substituteFont(), size);
  state_.font->isStandIn = !isDict(dict);
  /* Not those that are missing, of which a file may use any number. */
  if (isDict(dict)) fonts_.emplace(name, state_.font);
}

/* Returns a font that supplies metrics for text whose font is missing. Viewers still choose their own
 * substitute. */
KelObj PDEContentParser::substituteFont() {
  if (isDict(substituteFont_)) return substituteFont_;
  const KelObj font = KelNewDict(doc_, false, 0);
  putName(font, atoms::Type, atoms::Font);
  putName(font, atoms::Subtype, atoms::Type1);
  putName(font, atoms::BaseFont, atomFromText("Helvetica"));
  return substituteFont_ = font;
}

void PDEContentParser::setTextMatrix(const PDEDoubleMatrix& matrix) { state_.position = {matrix}; }

void PDEContentParser::moveLine(PDEDoublePoint by) {
  state_.position = {state_.position.textMatrix, state_.position.lineStart + by};
}

void PDEContentParser::opMoveSetLeading() {
  const PDEDoublePoint by = operands_.popPoint();
  state_.leading = -by.y;
  moveLine(by);
}

void PDEContentParser::opBeginText() {
  setTextMatrix(identityMatrix);
  textObject_ = {.open = true, .levels = levels_.size(), .clip = state_.clip};
}

/* Adds the text object's clipping text to the clip. If the text object added other clip elements too,
 * wraps them all in one group. */
void PDEContentParser::opEndText() {
  const bool hasClipText = static_cast<bool>(clipText_);
  if (hasClipText) setClip(clipList().with(ElementRef(std::exchange(clipText_, nullptr).get())));
  const auto object = std::exchange(textObject_, {});
  if (!object.open) return;
  if (object.disturbed || object.levels != levels_.size()) return PDEParserMarkPainting();
  const size_t before = object.clip->elements.size();
  if (clipList().size() <= before + hasClipText) return;
  const auto group = PDEObjectCreate<PDEGroupRec>(newContent(clipList().from(before)));
  group->clip = object.clip;
  setClip(clipList().prefix(before).with(ElementRef(group.get())));
}

/* Called when something is painted under the current clip. The clip-only runs (Tr 7) listed in
 * `unusedClipText_` will then be written as part of that clip, so the list is cleared. It is not cleared
 * while `clipText_` still holds runs, since those join the clip only at ET. */
void PDEContentParser::noteClipInUse() {
  if (!clipText_) unusedClipText_.clear();
}

/* Appends, as invisible text, the runs of `unusedClipText_` that were shown at q depth `saveDepth` or
 * deeper. These are clip-only runs (Tr 7) through whose clip nothing was painted. The writer omits unused
 * clips, so their text would otherwise no longer be searchable. */
void PDEContentParser::keepUnusedClipText(size_t saveDepth) {
  const auto first = std::partition_point(unusedClipText_.begin(), unusedClipText_.end(),
                                          [&](const auto& run) { return run.second < saveDepth; });
  if (first == unusedClipText_.end()) return;
  const auto text = PDEObjectCreate<PDETextRec>();
  for (auto run = first; run != unusedClipText_.end(); ++run) text->runs.push_back(run->first);
  unusedClipText_.erase(first, unusedClipText_.end());
  PDEParserMarkPainting();
  PDEContentAppendElem(ElementRef(text.get()));
}

void PDEContentParser::PDEParserShowText(std::string_view codes) {
  if (codes.empty()) return;
  require(state_.font || repairs_, err::fontNotSet);
  if (!state_.font) return;
  /* Reject a font that this library assembled from component fonts (`isComposite`; not a Type 0 font). Its
   * dictionary does not name the components, so parsed codes cannot be mapped to glyphs. */
  require(!state_.font->isComposite() || repairs_);
  const bool isType3 = state_.font->subtype == atoms::Type3;
  int mode = static_cast<int>(state_.text.renderMode);
  /* Glyph procedures are painted in the clipping modes too, and clip nothing. */
  if (mode >= firstClippingMode && isType3) mode = static_cast<int>(TextRenderMode::fill);
  charge(sizeof(PDETextItemRec) + codes.size());
  const TextItemRef item = PDEObjectCreate<PDETextItemRec>(codes, FontRef(state_.font));
  item->tstate = state_.text;
  item->tstate.renderMode = static_cast<TextRenderMode>(mode % firstClippingMode);
  PDETextPlacement& position = state_.position;
  item->placement = position;
  item->placement.textMatrix = position.textMatrix * state_.ctm;
  item->placement.hasPlacement = true;

  if (mode >= firstClippingMode) {
    if (!clipText_) clipText_ = PDEObjectCreate<PDETextRec>();
    clipText_->runs.push_back(PDETextItemCopy(*item, kPDECopyForClip));
  }
  if (mode == static_cast<int>(TextRenderMode::clip)) {
    item->gstate = graphics();
    unusedClipText_.push_back({item, saved_.size()});
  } else {
    /* The CTM is folded into the run's matrix, so the line width must be scaled by it. Glyph procedures
     * inherit the line width as it is, and use it in glyph space. */
    const bool scalesLines = strokes(item->tstate) && !isType3 && state_.ctm.scale() != 1;
    item->gstate = scalesLines ? scaledGraphics(state_.ctm.scale()) : graphics();
    PDEParserMarkPainting();
    if (!pendingText_) {
      pendingText_ = PDEObjectCreate<PDETextRec>();
      PDEParserAttachClip(*pendingText_);
      noteClipInUse();
    }
    pendingText_->runs.push_back(item);
  }
  position.textPosition = position.textPosition + std::exchange(position.displacement, {}) +
                          PDETextCodesAdvance(*state_.font, state_.text, codes);
}

void PDEContentParser::opShowOnNextLine() {
  const std::string_view codes = operands_.popString();
  moveLine({0, -state_.leading});
  PDEParserShowText(codes);
}

void PDEContentParser::opShowWithSpacing() {
  const std::string_view codes = operands_.popString();
  changeText(kPDECharSpacingWasSet).charSpacing = operands_.popNumber();
  changeText(kPDEWordSpacingWasSet).wordSpacing = operands_.popNumber();
  moveLine({0, -state_.leading});
  PDEParserShowText(codes);
}

void PDEContentParser::opShowArray() {
  const PDEDoubleMatrix em = fontMatrixOf(state_.text);
  const PDEDoublePoint unit =
      state_.font && state_.font->isVertical ? PDEDoublePoint{0, em.d} : PDEDoublePoint{em.a, 0};
  PDEDoublePoint& displacement = state_.position.displacement;
  for (const PDEParserOperand& element : operands_.popArray()) {
    if (element.kind == PDEParserOperand::number) {
      displacement = displacement - unit * (element.value / 1000);
    } else if (element.kind == PDEParserOperand::string) {
      PDEParserShowText(operands_.textOf(element));
    } else {
      require(repairs_, err::wrongArrayOperand);
    }
  }
}

void PDEContentParser::setGlyphMetrics(uint32_t flag, size_t count) {
  PDEParserFlushText();
  content_->attrs.flags |= flag;
  for (size_t i = count; i > 0; --i) content_->attrs.cacheDevice[i - 1] = operands_.popFixed();
}

}  // namespace tovk
