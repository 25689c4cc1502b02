/* BT and ET, with what belongs to a text object as a whole: its knockout group and its clip. */
#include "graphics/interpreter/knockout_group.h"

namespace tovk {
namespace {

bool showsText(Operator op) {
  return op == Operator::showText || op == Operator::showTextArray || op == Operator::nextLineShowText ||
         op == Operator::setSpacingNextLineShowText;
}

/* Operators whose effect on the port would be lost at the end of a group, or that nest across it. */
bool outlastsGroup(Operator op) {
  switch (op) {
    case Operator::save:
    case Operator::restore:
    case Operator::concat:
    case Operator::setExtGState:
    case Operator::setRenderIntent:
    case Operator::setRenderMode:
    case Operator::path:
    case Operator::doXObject:
    case Operator::beginMarkedContent:
    case Operator::beginMarkedContentWithProperties:
    case Operator::endMarkedContent: return true;
    default: return false;
  }
}

}  // namespace

void IPMachine::OpBeginText(Operands operands) {
  TextParameters& text = changeState().text;
  text.lineMatrix = {};
  text.position = {};
  context_->inTextObject = true;
  if (draws_ && text.knockout && IPStateIsTransparent(state())) beginTextKnockout(operands.instruction());
}

void IPMachine::OpEndText(Operands) {
  context_->inTextObject = false;
  if (context_->textGroupOpen) endTextKnockout();
  ApplyTextClip();
}

/* Under transparency the glyphs of a text object must not show through each other. The port sees to that
 * within one operator; several need a group, whose bounds are measured first. */
void IPMachine::beginTextKnockout(const Instruction& begin) {
  const Instruction* const first = &begin + 1;
  const Instruction* end = first;
  size_t shows = 0;
  for (; end->op != Operator::endText; ++end) { /* the parser closes every text object */
    if (outlastsGroup(end->op)) return;
    shows += showsText(end->op);
  }
  if (shows < 2) return;
  const graphics::Rect bounds = MeasureSilently([&] { PDContentInterpRun({first, end}); });
  if (holdsNothing(bounds) || IPRectOutsideVisible(bounds)) return;
  /* A font's box is not always right. */
  KnockoutGroup::begin(*this, outset(bounds, std::min(bounds.width(), bounds.height()) / 2), true);
  context_->textGroupOpen = true;
}

void IPMachine::endTextKnockout() {
  context_->textGroupOpen = false;
  KnockoutGroup::end(*this);
  IPMachineApplyStrokeParams(state(), port(), settings.zeroWidthLines);
}

void IPMachine::QueueTextClip(graphics::TextRef text, size_t glyphCount) {
  require(context_->textClipGlyphs + glyphCount <= limits::clippingGlyphs, err::tooComplex);
  context_->textClipItems.push_back(std::move(text));
  context_->textClipGlyphs += glyphCount;
}

void IPMachine::ApplyTextClip() {
  graphics::TextList& items = context_->textClipItems;
  if (items.empty()) return;
  port().TextClip(items);
  items.clear();
  context_->textClipGlyphs = 0;
}

}  // namespace tovk
