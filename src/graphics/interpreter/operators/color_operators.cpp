/* The operators that choose a color, and sh. A color only reaches the port when something is painted with it
 * (color_sending.cpp). */
#include "graphics/interpreter/color_environment.h"
#include "graphics/interpreter/machine.h"
#include "graphics/resources/pattern.h"
#include "objects/names.h"
#include "objects/type_tests.h"
#include "support/atoms.h"

namespace tovk {
namespace {

constexpr InstalledColor fillColor = InstalledColor::fill, strokeColor = InstalledColor::stroke;

/* Returns false, and reports an error, where color operators are not allowed: in an uncolored pattern cell
 * and after d1. */
bool maySetColor(IPMachine& machine) {
  if (machine.state().colorIgnored) machine.ReportError(err::colorNotPermitted);
  return !machine.state().colorIgnored;
}

const IEColorRec& currentColor(const IPMachine& machine, InstalledColor which) {
  return which == fillColor ? machine.state().fill : machine.state().stroke;
}

IEColorRec& changeColor(IPMachine& machine, InstalledColor which) {
  IEGStateRec& state = machine.changeState();
  if (state.installedColor == which) state.ForgetInstalledColor();
  return which == fillColor ? state.fill : state.stroke;
}

/* Sets the color, unless it equals the current one: many content streams repeat their color for every
 * mark, and the state and the port are then left alone. */
void setColor(IPMachine& machine, InstalledColor which, const Resource<ColorSpace>& space,
              std::span<const float> operands) {
  ColorComponents components;
  space->ReadColor(operands, components);
  const IEColorRec& current = currentColor(machine, which);
  const auto end = components.begin() + operands.size();
  if (current.space == space && std::equal(components.begin(), end, current.components.begin())) return;
  IEColorRec& color = changeColor(machine, which);
  color.space = space;
  color.pattern = nullptr;
  std::copy(components.begin(), end, color.components.begin());
}

void setDeviceColor(IPMachine& machine, InstalledColor which, WorkingSpace family, Operands operands) {
  if (maySetColor(machine))
    setColor(machine, which, machine.execContext().colors->families[family].selected, operands.numbers());
}

/* Returns the color space that cs or CS names. Reports an error and returns empty when there is none. */
Resource<ColorSpace> lookUpSpace(IPMachine& machine, KelObj name) {
  switch (findAtom(KelNameGetString(name))) { /* makes no atom of a name that only this document has */
    case atoms::DeviceGray:
    case atoms::__WorkingGray: return namedColorSpace(atoms::DeviceGray);
    case atoms::DeviceRGB:
    case atoms::__WorkingRGB: return namedColorSpace(atoms::DeviceRGB);
    case atoms::DeviceCMYK:
    case atoms::__WorkingCMYK: return namedColorSpace(atoms::DeviceCMYK);
    case atoms::Pattern: return namedColorSpace(atoms::Pattern);
  }
  const KelObj object = machine.IPMachineLookupResource(atoms::ColorSpace, name);
  if (!isNull(object)) return Resource<ColorSpace>(object);
  machine.ReportError(err::colorSpaceNotFound, name);
  return {};
}

void SetColorSpace(IPMachine& machine, InstalledColor which, KelObj name) {
  if (!maySetColor(machine)) return;
  const Resource<ColorSpace> space = lookUpSpace(machine, name);
  if (!space) return;
  IEColorRec& color = changeColor(machine, which);
  color.space = machine.execContext().colors->substitute(space);
  color.pattern = nullptr;
  space->InitialColor(color.components);
}

void setComponents(IPMachine& machine, InstalledColor which, Operands operands) {
  if (!maySetColor(machine)) return;
  const IEColorRec& current = currentColor(machine, which);
  if (const Resource<ColorSpace> space = current.space; space->Family() != atoms::Pattern) {
    /* With too many operands, use the first ones: that is closer to the intent than keeping the old color. */
    const size_t count = std::min<size_t>(operands.numbers().size(), space->components());
    if (count < operands.numbers().size()) machine.ReportError(err::wrongColorOperandCount);
    return setColor(machine, which, space, operands.numbers().first(count));
  }
  if (!machine.draws()) return;
  require(static_cast<bool>(current.pattern), err::invalidPattern);
  require(current.pattern->prototype->isUncolored(), err::wrongColorOperandCount);
  IEColorRec& color = changeColor(machine, which);
  static_cast<const PatternCS&>(*color.space).underlying->ReadColor(operands.numbers(), color.components);
}

/* Selects a pattern as the color. After an error the color has no pattern, and marks in it are not
 * painted. */
void setPattern(IPMachine& machine, InstalledColor which, Operands operands) {
  if (!maySetColor(machine)) return;
  const Resource<ColorSpace> space = currentColor(machine, which).space;
  changeColor(machine, which).pattern = nullptr;
  const KelObj object = machine.IPMachineLookupResource(atoms::Pattern, operands.name());
  if (isNull(object)) return machine.ReportError(err::patternNotFound, operands.name());
  require(space->Family() == atoms::Pattern, err::badColorSpace);
  if (!machine.draws()) return;

  const Resource<MadePattern> pattern = MadePattern::of(object, machine);
  IEColorRec& color = changeColor(machine, which);
  if (pattern->prototype->isUncolored()) {
    const Resource<ColorSpace>& underlying = static_cast<const PatternCS&>(*space).underlying;
    require(underlying && underlying->space, err::badColorSpace);
    underlying->ReadColor(operands.numbers(), color.components);
  } else if (!operands.numbers().empty()) {
    machine.ReportError(err::wrongColorOperandCount);
  }
  color.pattern = pattern;
}

}  // namespace

void IPMachine::ResetColors() {
  IEGStateRec& state = changeState();
  for (IEColorRec* color : {&state.fill, &state.stroke})
    if (!color->space) *color = {.space = deviceColorSpace(1), .pattern = nullptr, .alpha = color->alpha};
  state.ForgetInstalledColor();
}

void IPMachine::OpSetFillColorSpace(Operands operands) { SetColorSpace(*this, fillColor, operands.name()); }
void IPMachine::OpSetStrokeColorSpace(Operands operands) {
  SetColorSpace(*this, strokeColor, operands.name());
}
void IPMachine::OpSetFillGray(Operands operands) { setDeviceColor(*this, fillColor, workingGray, operands); }
void IPMachine::OpSetStrokeGray(Operands operands) {
  setDeviceColor(*this, strokeColor, workingGray, operands);
}
void IPMachine::OpSetFillRGB(Operands operands) { setDeviceColor(*this, fillColor, workingRGB, operands); }
void IPMachine::OpSetStrokeRGB(Operands operands) {
  setDeviceColor(*this, strokeColor, workingRGB, operands);
}
void IPMachine::OpSetFillCMYK(Operands operands) { setDeviceColor(*this, fillColor, workingCMYK, operands); }
void IPMachine::OpSetStrokeCMYK(Operands operands) {
  setDeviceColor(*this, strokeColor, workingCMYK, operands);
}
void IPMachine::DoSetFillColor(Operands operands) { setComponents(*this, fillColor, operands); }
void IPMachine::DoSetStrokeColor(Operands operands) { setComponents(*this, strokeColor, operands); }
void IPMachine::OpSetFillColorN(Operands operands) { setPattern(*this, fillColor, operands); }
void IPMachine::OpSetStrokeColorN(Operands operands) { setPattern(*this, strokeColor, operands); }

void IPMachine::OpShFill(Operands operands) {
  if (!draws() && !settings.measureBBox) return;
  const KelObj object = IPMachineLookupResource(atoms::Shading, operands.name());
  if (isNull(object)) return ReportError(err::namedResourceMissing, operands.name());
  const Resource<ShadingDict> shading(object);
  const graphics::Rect clip = state().userClipBounds();
  const graphics::Rect bounds = clip & shading->paint->parts.box.value_or(unboundedRect);
  if (holdsNothing(bounds)) return;
  IPMachineAddToMarkBBox(bounds);
  if (!draws() || !contentVisible() || IPRectOutsideVisible(bounds)) return;
  charge(shading->costOfUse);
  chargeForArea(bounds, shading->costOfPage);

  SendFillColor(false);
  /* A raster port applies the clip itself; clipping the shading too would anti-alias the same edge twice. */
  const graphics::Port::Type type = port().GetPortType();
  const bool clipsExactly = type == graphics::Port::raster || type == graphics::Port::recording;
  port().ShadingFill(clipsExactly ? CQELPaint(shading->paint)
                                  : ClipShadingServer(shading->paint, clip, false));
  changeState().ForgetInstalledColor();
}

}  // namespace tovk
