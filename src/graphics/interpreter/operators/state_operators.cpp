/* q, Q, cm, and the operators that set one parameter of the graphics state. */
#include "graphics/interpreter/machine.h"

namespace tovk {

// Saves on the machine's stack and, when drawing, on the port's. Each call needs its GRestore, or
// the two stacks drift apart.
void IPMachine::GSave() {
  gstateStack.Push();
  if (draws_) port().GSave();
}

void IPMachine::GRestore() {
  gstateStack.Pop();
  if (draws_) port().GRestore();
}

void IPMachine::IPMachineConcat(const graphics::Matrix& matrix) {
  if (matrix == graphics::Matrix{}) return;
  // The port gets the matrix only if the state accepted it, which keeps both coordinate systems
  // the same.
  if (changeState().IEGStateConcat(matrix) && draws_) port().Concat(matrix);
}

void IPMachine::ClipToRect(const graphics::Rect& rect) {
  // The bounds are updated even when nothing is drawn. The port's clip is needed only for drawing.
  changeState().IEGStateUpdateClipBounds(rect);
  if (!draws_) return;
  port().Rectangle(rect.x0, rect.y0, rect.x1, rect.y1);
  port().Clip();
  // Clipping leaves the rectangle as the current path, and the next path would include it.
  port().NewPath();
}

void IPMachine::OpGSave(Operands operands) {
  // At the limit a save is only counted. After two such saves, the next two Q just lower
  // ignoredSaves from 2 to 0, and the third restores a real state.
  if (gstateStack.depth() >= limits::savedStates) {
    ++execContext_->ignoredSaves;
    return ReportError(err::tooComplex);
  }
  GSave();
  if (monitors()) Monitor(MonitorEvent::save, operands);
}

void IPMachine::OpGRestore(Operands operands) {
  if (execContext_->ignoredSaves > 0) {
    --execContext_->ignoredSaves;
    return;
  }
  // States at or below stackFloor were saved outside the current content, which must not restore
  // them.
  if (gstateStack.depth() <= execContext_->stackFloor) return ReportError(err::invalidRestore);
  GRestore();
  if (monitors()) Monitor(MonitorEvent::restore, operands);
}

void IPMachine::DoConcat(Operands m) {
  const graphics::Matrix matrix = {m[0], m[1], m[2], m[3], m[4], m[5]};
  IPMachineConcat(matrix);
  if (matrix.determinant() == 0) ReportError(err::wrongOperandType);
}

void IPMachine::DoSetLineWidth(Operands operands) {
  const float width = std::fabs(operands[0]); /* viewers agree that the sign of a negative width is dropped */
  changeState().lineWidth = width;
  // The state keeps the real width even if the port gets 0. StrokePath makes the same choice and
  // relies on the port holding that value.
  if (draws_) port().SetLineWidth(settings.zeroWidthLines ? 0 : width);
}

void IPMachine::OpSetLineCap(Operands operands) {
  changeState().lineCap = static_cast<graphics::LineCap>(static_cast<int>(operands[0]));
  if (draws_) port().SetLineCap(state().lineCap);
}

void IPMachine::OpSetLineJoin(Operands operands) {
  changeState().lineJoin = static_cast<graphics::LineJoin>(static_cast<int>(operands[0]));
  if (draws_) port().SetLineJoin(state().lineJoin);
}

void IPMachine::OpSetMiterLimit(Operands operands) {
  changeState().miterLimit = operands[0];
  if (draws_) port().SetMiterLimit(operands[0]);
}

// The last number is the phase and those before it are the lengths, so 3 2 1 gives two lengths, 3
// and 2, and phase 1. There must be at least one number.
void IPMachine::OpSetDash(Operands operands) {
  constexpr float longest = 16383, inPlaceOfLonger = 32667;
  const std::span<const float> numbers = operands.numbers();
  DashPattern& dash = changeState().dash;
  dash.phase = numbers.back();
  dash.count = static_cast<uint32_t>(numbers.size() - 1);
  // A length over the limit is replaced, not cut down to it: 16383 stays, while 20000 becomes
  // 32667.
  for (uint32_t n = 0; n < dash.count; ++n)
    dash.lengths[n] = numbers[n] > longest ? inPlaceOfLonger : numbers[n];
  if (draws_) dash.sendTo(port());
}

void IPMachine::OpSetFlat(Operands operands) {
  changeState().flatness = operands[0];
  // Within a pattern cell the flatness is recorded but not sent to the port.
  if (draws_ && !state().patternCell) port().SetFlat(operands[0]);
}

void IPMachine::DoSetRenderIntent(Operands operands) {
  changeState().intent = RenderIntentFromName(KelNameValue(operands.name()));
  if (draws_) port().SetRenderIntent(state().intent);
}

}  // namespace tovk
