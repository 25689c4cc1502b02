/* A port has only one current color. Before a mark is painted, the fill or stroke color is sent to the
 * port, unless IEGStateRec::installedColor shows that the port already has it. */
#include "graphics/color/color_state.h"
#include "graphics/interpreter/color_environment.h"
#include "graphics/interpreter/machine.h"
#include "graphics/interpreter/port_colors.h"
#include "graphics/resources/pattern.h"

namespace tovk {
namespace {

/* A replacement color from the preferences, used instead of black, of white, or of every color. */
struct Replacement {
  const std::array<float, 3>* color = nullptr;
  bool ofBlack = true;
};

/* Returns the space in which a solid color goes to the port. DeviceCMYK becomes a space without an
 * overprint mode of its own, so that the port's mode applies. DeviceRGB becomes a space that holds the
 * black generation and undercolor removal of the graphics state. */
CQELColorSpace paintSpaceOf(const ColorSpace& space, const IEGStateRec& state) {
  if (space.Family() == atoms::DeviceCMYK) return colorState().spaces.GetDeviceSpace(qel::ColorSpace::cmyk);
  if (space.Family() == atoms::DeviceRGB && !state.patternCell && !state.inGlyph &&
      (state.undercolorRemoval || state.blackGeneration))
    return QELNewUcrBgColorSpace(functionOf(state.undercolorRemoval), functionOf(state.blackGeneration));
  return space.space;
}

void setPaint(IPMachine& machine, const CQELPaint& paint) {
  machine.port().SetColorServer(paint, {}, machine.state().alphaIsShape);
}

/* Whether black ink must be sent as the black of DeviceGray, because the port's pixels go to a printer. A
 * profile makes it a dark gray, which the printer would have to halftone. */
bool printsOnPaper(const IPMachine& machine) {
  const graphics::Port::Type type = machine.port().GetPortType();
  return machine.settings.printing && !machine.settings.overprintPreview &&
         (type == graphics::Port::plainPrinter || type == graphics::Port::raster);
}

void SetOnPort(const IEColorRec& color, IPMachine& machine) {
  const ColorSpace& space = *color.space;
  if (space.space && space.space->tint) machine.charge(cost::ofFunctionStep * space.space->tint->cost());
  if (color.alpha == 1 && printsOnPaper(machine) && space.IsBlack(color.components.data()))
    setPaint(machine, constantPaint(deviceColorSpace(1)->space, std::array{0.0f}.data()));
  else if (space.Family() != atoms::Pattern)
    setPaint(machine, constantPaint(paintSpaceOf(space, machine.state()), color.components.data()));
  else if (const Resource<ColorSpace>& base = static_cast<const PatternCS&>(space).underlying; color.pattern)
    color.pattern->SetPaintOnPort(
        color, base ? machine.execContext().colors->substitute(base).get() : nullptr, machine);
  else
    setPaint(machine, invisiblePaint());
}

bool replaces(Replacement replacement, const IEColorRec& color, const IPMachine& machine) {
  if (!replacement.color || machine.settings.printing) return false;
  const float* components = color.components.data();
  return machine.drawingContext.replacement.allColors ||
         (replacement.ofBlack ? color.space->IsBlack(components) : color.space->IsWhite(components));
}

void install(IPMachine& machine, InstalledColor which, const IEColorRec& color, Replacement replacement) {
  const IEGStateRec& state = machine.state();
  if (state.colorIgnored) return;
  if (replaces(replacement, color, machine)) {
    setPaint(machine, replacementPaint(*replacement.color));
    machine.changeState().ForgetInstalledColor();
  } else if (state.installedColor != which &&
             (state.installedColor == InstalledColor::none || !ColorsEqual(state.fill, state.stroke))) {
    SetOnPort(color, machine);
    machine.changeState().installedColor = which;
  }
}

/* Without `send`, only overprint and alpha are set. */
void SendColor(IPMachine& machine, InstalledColor which, Replacement replacement, bool send = true) {
  if (!machine.draws()) return;
  const IEColorRec& color = which == InstalledColor::fill ? machine.state().fill : machine.state().stroke;
  graphics::Port& port = machine.port();
  port.SetAlpha(color.alpha, machine.state().alphaIsShape);
  if (machine.drawingContext.blackOnly) {
    constexpr float black[] = {0};
    port.SetOverPrint(false);
    if (send) machine.SendDeviceColor(black, atoms::DeviceGray);
    return;
  }
  if (machine.settings.printing || (machine.settings.overprintPreview && machine.PortWantsOverprint()))
    port.SetOverPrint(color.overprint);
  if (send) install(machine, which, color, replacement);
}

Replacement textReplacement(const ColorReplacement& colors) {
  return {colors.on ? &colors.foreground : nullptr};
}
Replacement lineArtReplacement(const ColorReplacement& colors) {
  return colors.lineArt ? textReplacement(colors) : Replacement();
}

}  // namespace

void IPMachine::SendFillColor(bool send) {
  SendColor(*this, InstalledColor::fill, lineArtReplacement(drawingContext.replacement), send);
}

void IPMachine::SendStrokeColor() {
  SendColor(*this, InstalledColor::stroke, lineArtReplacement(drawingContext.replacement));
}

void IPMachine::SendFillColorText() {
  SendColor(*this, InstalledColor::fill, textReplacement(drawingContext.replacement));
}

void IPMachine::SendStrokeColorText() {
  SendColor(*this, InstalledColor::stroke, textReplacement(drawingContext.replacement));
}

void IPMachine::SendPathFillColor(bool coversPage) {
  const ColorReplacement& colors = drawingContext.replacement;
  SendColor(*this, InstalledColor::fill, {colors.on && coversPage ? &colors.page : nullptr, false});
}

void IPMachine::SendDeviceColor(std::span<const float> components, BXAtom family) {
  if (!draws() || state().colorIgnored) return;
  IEColorRec color;
  color.space = namedColorSpace(family);
  color.space->ReadColor(components, color.components);
  SetOnPort(color, *this);
  changeState().ForgetInstalledColor();
}

void IPMachine::PaintPageBackground(const graphics::Rect& userRect, bool widen) {
  const ColorReplacement& colors = drawingContext.replacement;
  const graphics::Rect deviceRect = mapBounds(userRect, state().ctm * drawingContext.matrix);
  fillDeviceRect(port(), outset(deviceRect, widen ? 1 : 0),
                 colors.on ? replacementPaint(colors.page) : whitePaint());
}

bool IPMachine::IPFillColorIsPrimary() const {
  const IEColorRec& fill = state().fill;
  if (fill.space->IsBlack(fill.components.data())) return true;
  const auto isExtreme = [](float value) { return value < 0.001f || value > 0.999f; };
  return fill.space->space && fill.space->space->family == qel::ColorSpace::rgb &&
         std::all_of(fill.components.begin(), fill.components.begin() + 3, isExtreme);
}

bool IPMachine::PortWantsOverprint() const {
  const graphics::Port::Type type = port().GetPortType();
  return !settings.printing && (type == graphics::Port::raster || type == graphics::Port::recording);
}

}  // namespace tovk
