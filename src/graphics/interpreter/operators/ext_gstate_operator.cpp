/* The gs operator, and sending the parameters that only gs can set to the port. */
#include "graphics/interpreter/color_environment.h"
#include "graphics/interpreter/machine.h"
#include "graphics/resources/ext_gstate.h"
#include "graphics/resources/halftone.h"
#include "graphics/resources/soft_mask.h"
#include "objects/type_tests.h"

namespace tovk {
namespace {

// A mode other than normal also replaces the port's linearization function with an empty one;
// normal leaves that function as it is.
void SendBlendMode(const IEGStateRec& state, graphics::Port& port) {
  port.SetBlendingMode(state.blendMode);
  if (state.blendMode != graphics::BlendMode::normal) port.SetLinearizationFunction({});
}

/* Sends the transfer functions to the port; an identity function is sent as an empty one. */
void SendTransfer(const IEGStateRec& state, graphics::Port& port) {
  // The list gets one entry for each transfer in the state, in the same order. Null and identity
  // entries become empty functions instead of being skipped, because skipping would shift the
  // later ones: null, f must arrive as empty, f.
  CQELFunctionList functions;
  for (const Resource<Function>& transfer : state.transfer)
    functions.push_back(transfer && !IsIdentityFunction(*transfer->function) ? transfer->function
                                                                             : CQELFunction());
  port.SetTransfer(std::move(functions));
}

// Lets black generation and undercolor removal be null in the state: the port then receives
// zeroFunction().
CQELFunction orPortDefault(const Resource<Function>& function) {
  return function ? function->function : zeroFunction();
}

// Copies just the parameters that `source` has, so the others keep their current values. Soft mask
// and text knockout are left out, as ApplyExtGState treats them separately. Nothing reaches the
// port here.
void copyParameters(const EGState& source, IEGStateRec& state) {
  const IEGStateRec& given = source.values;
  if (source.has(EGState::alphaIsShape)) state.alphaIsShape = given.alphaIsShape;
  if (source.has(EGState::blackGeneration)) state.blackGeneration = given.blackGeneration;
  if (source.has(EGState::blendMode)) state.blendMode = given.blendMode;
  if (source.has(EGState::strokeAlpha)) state.stroke.alpha = given.stroke.alpha;
  if (source.has(EGState::fillAlpha)) state.fill.alpha = given.fill.alpha;
  if (source.has(EGState::dash)) state.dash = given.dash;
  if (source.has(EGState::flatness)) state.flatness = given.flatness;
  // One flag covers both font and size, so they change together.
  if (source.has(EGState::font)) {
    state.text.font = given.text.font;
    state.text.fontSize = given.text.fontSize;
  }
  if (source.has(EGState::halftone)) state.halftone = given.halftone;
  if (source.has(EGState::halftonePhase)) state.halftonePhase = given.halftonePhase;
  if (source.has(EGState::lineCap)) state.lineCap = given.lineCap;
  if (source.has(EGState::lineJoin)) state.lineJoin = given.lineJoin;
  if (source.has(EGState::lineWidth)) state.lineWidth = given.lineWidth;
  if (source.has(EGState::miterLimit)) state.miterLimit = given.miterLimit;
  if (source.has(EGState::strokeOverprint)) state.stroke.overprint = given.stroke.overprint;
  // Stroke overprint alone also changes the fill, so `given.fill.overprint` has to hold a
  // meaningful value even when the fillOverprint flag is not set.
  if (source.has(EGState::strokeOverprint) || source.has(EGState::fillOverprint))
    state.fill.overprint = given.fill.overprint;
  if (source.has(EGState::overprintMode)) state.overprintMode = given.overprintMode;
  if (source.has(EGState::intent)) state.intent = given.intent;
  if (source.has(EGState::strokeAdjust)) state.strokeAdjust = given.strokeAdjust;
  if (source.has(EGState::smoothness)) state.smoothness = given.smoothness;
  if (source.has(EGState::transfer)) state.transfer = given.transfer;
  if (source.has(EGState::undercolorRemoval)) state.undercolorRemoval = given.undercolorRemoval;
  // Alpha and overprint reach the port along with the color. Forgetting the installed color keeps
  // a color sent earlier, with the old values, from counting as current.
  state.ForgetInstalledColor();
}

/* Sends the parameters that `source` sets to the port. Alpha and overprint are sent later with the color,
 * and the font with the text. */
void sendParameters(const EGState& source, IPMachine& machine) {
  // `source` just tells which parameters to send; the values come from the state, so
  // copyParameters must have run before.
  const IEGStateRec& state = machine.state();
  graphics::Port& port = machine.port();
  if (source.has(EGState::blackGeneration)) port.SetBlackGeneration(orPortDefault(state.blackGeneration));
  if (source.has(EGState::blendMode)) SendBlendMode(state, port);
  if (source.has(EGState::dash)) state.dash.sendTo(port);
  if (source.has(EGState::flatness) && !state.patternCell) port.SetFlat(state.flatness);
  // The flag is the only test before the dereference, so an EGState with this flag must have a
  // non-null halftone.
  if (source.has(EGState::halftone) && state.setsDeviceParameters())
    port.SetHalftone(state.halftone->halftone);
  if (source.has(EGState::lineCap)) port.SetLineCap(state.lineCap);
  if (source.has(EGState::lineJoin)) port.SetLineJoin(state.lineJoin);
  // The replacement affects the port alone. With zeroWidthLines, a width of 2 stays 2 in the state
  // while the port gets 0. Overprint mode below works the same way.
  if (source.has(EGState::lineWidth))
    port.SetLineWidth(machine.settings.zeroWidthLines ? 0 : state.lineWidth);
  if (source.has(EGState::miterLimit)) port.SetMiterLimit(state.miterLimit);
  if (source.has(EGState::overprintMode))
    port.SetOverPrintMode(machine.execContext().colors->suppressesOverprintMode() ? 0 : state.overprintMode);
  if (source.has(EGState::intent)) port.SetRenderIntent(state.intent);
  if (source.has(EGState::strokeAdjust) && port.GetPortType() != graphics::Port::raster)
    port.SetStrokeAdjust(state.strokeAdjust);
  if (source.has(EGState::smoothness) && !state.patternCell) port.SetSmoothness(state.smoothness);
  if (source.has(EGState::transfer) && state.setsDeviceParameters()) SendTransfer(state, port);
  if (source.has(EGState::undercolorRemoval))
    port.SetUnderColorRemoval(orPortDefault(state.undercolorRemoval));
}

}  // namespace

/* Installs the soft mask of an ExtGState. A damaged mask is reported and counts as none. */
void IPMachine::applySoftMask(const EGState& source) {
  // Stays empty if the dictionary is null or SoftMask::of fails, and an empty mask then replaces
  // the one in the state.
  Resource<SoftMask> mask;
  const BXErrorCode error = unlessDamaged([&] {
    if (!isNull(source.softMaskDict)) mask = SoftMask::of(source.softMaskDict, *this);
  });
  if (error) ReportError(error);
  // With no mask before and none now, state and port need no change.
  if (!mask && !state().softMask) return;
  IEGStateRec& current = changeState();
  current.softMask = mask;
  // Keeps the CTM in force at this moment, since later CTM changes must not move the mask.
  // SendSoftMask relates it to the CTM of the time of sending.
  current.softMaskMatrix = current.ctm;
  current.softMaskIsShape = source.values.alphaIsShape;
  SendSoftMask();
}

// The state is updated even when nothing is drawn, but the port is not. The copy comes before
// sendParameters, which reads its values from the state.
void IPMachine::ApplyExtGState(const EGState& source) {
  if (source.has(EGState::softMask) && draws()) applySoftMask(source);
  copyParameters(source, changeState());
  if (draws()) sendParameters(source, *this);
  if (!source.has(EGState::textKnockout)) return;
  // Inside a text object just the knockout is refused; the other parameters have already been
  // applied.
  if (execContext().inTextObject) return ReportError(err::operatorInText, "TK");
  changeState().text.knockout = source.values.text.knockout;
}

// An unknown name is reported and changes nothing. The temporary Resource lives until
// ApplyExtGState returns, which keeps the reference valid.
void IPMachine::OpSetExtGState(Operands operands) {
  const KelObj dict = IPMachineLookupResource(atoms::ExtGState, operands.name());
  if (isNull(dict)) return ReportError(err::extGStateNotFound, operands.name());
  ApplyExtGState(*Resource<EGState>(dict));
}

// Sends the state's mask, or an empty paint when it has none. The matrix leads from the mask's
// space through the CTM's target space into current user space: for a mask set at scale 2 and a
// CTM now at scale 6, it scales by 2/6, so 3 becomes 1. Directly after applySoftMask the product
// is the identity. If the CTM has no inverse, nothing is sent.
void IPMachine::SendSoftMask() {
  const IEGStateRec& current = state();
  const std::optional<graphics::Matrix> toUser = current.ctm.inverse();
  if (!draws() || !toUser) return;
  port().SetAlphaServer(current.softMask ? CQELPaint(current.softMask->paint) : CQELPaint(),
                        current.softMaskMatrix * *toUser, current.softMask && current.softMaskIsShape);
}

// Sends from the state alone, with no EGState flags to consult. Values that may be unset are
// therefore tested themselves: a null halftone, a negative smoothness or a null first transfer is
// not sent.
void IPMachineApplyStrokeParams(const IEGStateRec& state, graphics::Port& port, bool zeroWidthLines) {
  SendBlendMode(state, port);
  state.dash.sendTo(port);
  if (!state.patternCell) port.SetFlat(state.flatness);
  if (state.halftone && state.setsDeviceParameters()) port.SetHalftone(state.halftone->halftone);
  port.SetLineCap(state.lineCap);
  port.SetLineJoin(state.lineJoin);
  port.SetLineWidth(zeroWidthLines ? 0 : state.lineWidth);
  port.SetMiterLimit(state.miterLimit);
  if (port.GetPortType() != graphics::Port::raster) port.SetStrokeAdjust(state.strokeAdjust);
  if (state.smoothness >= 0 && !state.patternCell) port.SetSmoothness(state.smoothness);
  if (state.transfer[0] && state.setsDeviceParameters()) SendTransfer(state, port);
}

}  // namespace tovk
