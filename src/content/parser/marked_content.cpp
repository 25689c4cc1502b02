/* The parser's operators for marked content.
 *
 * A sequence that paints nothing and only narrows the clip becomes part of the clip. The parser cannot
 * tell such a sequence until it ends, so each open sequence collects its elements in `levels_`.
 *
 * In stepwise mode, elements are handed out one by one. There the sequence's first painting operator emits
 * a begin marker (PDEBeginContainer) and the collected elements; later elements are emitted directly. */
#include "content/parser/parser.h"
#include "support/limits.h"

namespace tovk {

PDEMark PDEContentParser::popMark(Properties properties) {
  KelObj dict = kelNullObj;
  const bool isInline = properties == given && !operands_.topIs(PDEParserOperand::name);
  if (properties == given)
    dict = isInline ? operands_.popDictionary() : resource(atoms::Properties, operands_.popName());
  return PDEMark(atomFromText(operands_.popName()), dict, isInline);
}

/* Marks all open sequences as having painted. In stepwise mode, also emits what they have collected. */
void PDEContentParser::PDEParserMarkPainting() {
  size_t first = levels_.size();
  while (!levels_[first - 1].painted) --first;
  for (PDEParserLevel& level : std::span(levels_).subspan(first)) {
    level.painted = true;
    if (mode_ != ParseMode::stepwise) continue;
    content_->elements.emplace_back(new PDEBeginContainerRec(level.mark));
    content_->elements.back()->clip = level.clip;
    for (const ElementRef& element : level.content->elements) appendAsMarkers(element);
    level.content = content_;
  }
}

/* For stepwise mode: appends `element`, with each container flattened to a begin marker, its elements and
 * an end marker. */
void PDEContentParser::appendAsMarkers(const ElementRef& element) {
  const PDEContainer container = PDEObjectAs<PDEContainerRec>(element.get());
  if (!container) return content_->elements.push_back(element);
  content_->elements.emplace_back(new PDEBeginContainerRec(container->mark));
  content_->elements.back()->clip = container->clip;
  for (const ElementRef& inner : container->content->elements) appendAsMarkers(inner);
  content_->elements.emplace_back(new PDEEndContainerRec);
}

/* Appends an element that paints nothing, such as a marked-content point. */
void PDEContentParser::appendUnpainted(ElementRef element) {
  PDEParserLevel& level = levels_.back();
  if (mode_ == ParseMode::stepwise && level.painted) {
    PDEParserFlushText();
    return appendAsMarkers(element);
  }
  if (!level.painted) level.clipMarkers.push_back(clipList().size());
  PDEContentAppendElem(std::move(element));
}

void PDEContentParser::addPlace(Properties properties) {
  const ElementRef place(new PDEPlaceRec(popMark(properties)));
  PDEParserAttachClip(*place);
  appendUnpainted(place);
}

/* In repair mode, a sequence with damaged operands is still opened, as a Span; otherwise its EMC would end
 * the enclosing sequence. */
PDEMark PDEContentParser::popMarkOfSequence(Properties properties) {
  if (!repairs_) return popMark(properties);
  PDEMark mark(atomFromText("Span"), kelNullObj, false);
  unlessDamaged([&] { mark = popMark(properties); });
  return mark;
}

void PDEContentParser::beginSequence(Properties properties) {
  /* Beyond the nesting limit (some producers never write EMC), a sequence gets no entry in `levels_`. It
   * becomes a begin marker and an end marker in the enclosing list of elements. */
  if (levels_.size() > limits::nesting) {
    require(repairs_, err::tooComplex);
    PDEParserMarkPainting();
    ++flatSequences_;
    return PDEContentAppendElem(ElementRef(new PDEBeginContainerRec(popMarkOfSequence(properties))));
  }
  PDEParserFlushText();
  constexpr size_t sequenceBytes = 768;
  charge(sequenceBytes);
  const ContentRef content = newContent();
  content->depth = static_cast<uint32_t>(levels_.size());
  levels_.push_back({.content = content,
                     .mark = popMarkOfSequence(properties),
                     .clip = state_.clip,
                     .inText = textObject_.open});
}

void PDEContentParser::opEndSequence() {
  if (flatSequences_ > 0) {
    --flatSequences_;
    return PDEContentAppendElem(ElementRef(new PDEEndContainerRec));
  }
  if (levels_.size() > 1) return endSequence();
  /* Here an EMC ends nothing. LibreOffice writes one too many after transparent text. */
  if (mode_ == ParseMode::stepwise) PDEContentAppendElem(ElementRef(new PDEEndContainerRec));
}

void PDEContentParser::endSequence() {
  PDEParserFlushText();
  PDEParserLevel level = std::move(levels_.back());
  levels_.pop_back();
  textObject_.disturbed |= !level.inText;
  if (!level.painted && clipList().size() > level.clip->elements.size())
    return moveIntoClip(std::move(level));
  if (level.painted && mode_ == ParseMode::stepwise)
    return PDEContentAppendElem(ElementRef(new PDEEndContainerRec));
  const ElementRef container(new PDEContainerRec(level.mark, level.content));
  container->clip = level.clip;
  if (level.painted) return PDEContentAppendElem(container);
  appendUnpainted(container);
}

/* For the sequence `level`, which painted nothing: replaces the elements that it added to the clip by one
 * container. The container holds those clip elements and the sequence's other elements, in their original
 * order. */
void PDEContentParser::moveIntoClip(PDEParserLevel level) {
  const size_t before = level.clip->elements.size();
  const Vector<ElementRef>& own = level.content->elements;
  Vector<ElementRef> merged;
  size_t next = 0, position = before;
  for (const ElementRef& clipping : clipList().from(before)) {
    while (next < own.size() && level.clipMarkers[next] <= position) merged.push_back(own[next++]);
    merged.push_back(clipping);
    ++position;
  }
  merged.insert(merged.end(), own.begin() + static_cast<ptrdiff_t>(next), own.end());
  setClip(clipList().prefix(before).with(
      ElementRef(new PDEContainerRec(level.mark, newContent(std::move(merged))))));
}

}  // namespace tovk
