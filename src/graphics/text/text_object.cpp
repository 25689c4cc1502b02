/* BT and ET, with what belongs to a text object as a whole: its knockout group and its clip. */
#include "graphics/interpreter/knockout_group.h"

namespace tovk {
namespace {

bool showsText(Operator op) {
  return op == Operator::showText || op == Operator::showTextArray || op == Operator::nextLineShowText ||
         op == Operator::setSpacingNextLineShowText;
}

/* Whether the operator prevents wrapping a text object in a group: its effect on the port would be lost at
 * the group's end, or it could nest across the group's boundary. */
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
  execContext_->inTextObject = true;
  if (draws_ && text.knockout && IPStateIsTransparent(state())) beginTextKnockout(operands.instruction());
}

void IPMachine::OpEndText(Operands) {
  execContext_->inTextObject = false;
  if (execContext_->textGroupOpen) endTextKnockout();
  ApplyTextClip();
}

/* Opens a knockout group, so that transparent glyphs of one text object do not show through each other.
 * Within one text-showing operator the port already ensures that, so the group is needed only for two or
 * more. Its bounds are measured first. */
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
  /* Enlarge the bounds, since FontBBox is not always correct. */
  KnockoutGroup::begin(*this, outset(bounds, std::min(bounds.width(), bounds.height()) / 2), true);
  execContext_->textGroupOpen = true;
}

void IPMachine::endTextKnockout() {
  execContext_->textGroupOpen = false;
  KnockoutGroup::end(*this);
  IPMachineApplyStrokeParams(state(), port(), settings.zeroWidthLines);
}

void IPMachine::QueueTextClip(graphics::TextRef text, size_t glyphCount) {
  require(execContext_->textClipGlyphs + glyphCount <= limits::clippingGlyphs, err::tooComplex);
  execContext_->textClipItems.push_back(std::move(text));
  execContext_->textClipGlyphs += glyphCount;
}

void IPMachine::ApplyTextClip() {
  graphics::TextList& items = execContext_->textClipItems;
  if (items.empty()) return;
  port().TextClip(items);
  items.clear();
  execContext_->textClipGlyphs = 0;
}

}  // namespace tovk
