/*
 * Wraps marks in a transparency group in one of two ways. KnockoutGroup makes the port opaque,
 * opens the group and then puts blend mode and soft mask back for the marks inside. OpaqueGroup
 * leaves them on the group and resets the marks instead.
 */
#include "graphics/interpreter/knockout_group.h"

namespace tovk {

void KnockoutGroup::begin(IPMachine& machine, const graphics::Rect& bounds, bool knockout) {
  const IEGStateRec& state = machine.changeState();
  graphics::Port& port = machine.port();
  port.GSave();
  port.SetAlpha(1, false);
  port.SetBlendingMode(graphics::BlendMode::normal);
  port.SetAlphaServer({}, {}, false);
  port.StartTransparencyGroup(bounds, {}, false, knockout);
  port.SetBlendingMode(state.blendMode);
  if (state.softMask) machine.SendSoftMask();
}

void KnockoutGroup::end(IPMachine& machine) {
  machine.port().EndTransparencyGroup();
  machine.port().GRestore();
  machine.changeState().ForgetInstalledColor();
}

OpaqueGroup::OpaqueGroup(IPMachine& machine, const graphics::Rect& bounds)
    : machine_(machine), state_(machine) {
  // This must come before ResetTransparency, which sets the fill's alpha to 1: the group takes its
  // alpha from the port.
  machine.SendFillColor(false);
  machine.changeState().ResetTransparency();
  machine.port().StartTransparencyGroup(bounds, {}, false, false);
}

FillAndStrokeGroup::FillAndStrokeGroup(IPMachine& machine, const graphics::Rect& bounds) : machine_(machine) {
  if (machine.state().stroke.alpha == machine.state().fill.alpha)
    opaque_.emplace(machine, bounds);
  else
    KnockoutGroup::begin(machine, bounds, true);
}

FillAndStrokeGroup::~FillAndStrokeGroup() {
  if (!opaque_) KnockoutGroup::end(machine_);
}

}  // namespace tovk
