/* The Do operator and inline images: visibility tests, and running form XObjects. */
#include "graphics/interpreter/color_environment.h"
#include "graphics/interpreter/group_reports.h"
#include "graphics/interpreter/nested_content.h"
#include "graphics/interpreter/print_port.h"
#include "graphics/interpreter/printer_groups.h"
#include "graphics/resources/form.h"
#include "objects/type_tests.h"

namespace tovk {
namespace {

constexpr graphics::Rect unitSquare = {0, 0, 1, 1};

// Subtype2 takes precedence, so a form dictionary whose Subtype2 is PS counts as PostScript. The
// result is BXAtomNull when neither key holds a name.
BXAtom xObjectKind(KelObj stream) {
  const BXAtom special = nameOf(stream, atoms::Subtype2);
  return special != BXAtomNull ? special : nameOf(stream, atoms::Subtype);
}

void sendPostScript(IPMachine& machine, KelObj stream) {
  if (machine.printPort()) return machine.printPort()->DoPSXObject(stream);
  // The group closes as soon as the function returns, so it is recorded empty and carries the
  // stream only in its properties.
  const OpenPrinterGroup group(machine.port(), PrinterGroup::postScript, stream);
}

/* Whether the colors and line style are the initial ones. Only then does a form look the same when the
 * printer caches it and runs it without this graphics state. */
bool inheritsNothing(const IEGStateRec& state) {
  auto isInitial = [](const IEColorRec& color) {
    // The Pattern test comes first, so that IsBlack() is not asked of a pattern space.
    return color.space->Family() != atoms::Pattern && color.space->IsBlack(color.components.data()) &&
           !color.overprint;
  };
  return isInitial(state.fill) && isInitial(state.stroke) && !state.colorIgnored &&
         state.hasInitialLineStyle();
}

}  // namespace

void IPMachine::OpDo(Operands operands) {
  KelObj stream = kelNullObj;
  // If the lookup fails on a damaged file, `stream` stays null and is reported below as not found.
  unlessDamaged([&] { stream = IPMachineLookupResource(atoms::XObject, operands.name()); });
  if (!isStream(stream)) return ReportError(err::xObjectNotFound, operands.name());

  switch (const BXAtom kind = xObjectKind(stream)) {
    case atoms::Image: return DoImage(stream, operands);
    case atoms::Form: return DoForm(stream, operands);
    case atoms::PS:
      checkFormType(stream);
      if (settings.printing && contentVisible_) sendPostScript(*this, stream);
      return;
    default: return ReportError(err::unknownXObjectType, kind == BXAtomNull ? "" : atomText(kind).data());
  }
}

/* ---- Images ---- */

void IPMachine::DoImage(KelObj stream, Operands operands) {
  // A run that does not draw still goes on when it measures the bounding box or has a monitor.
  if (!draws_ && !settings.measureBBox && !callbacks.monitorProc) return;
  const bool visible = contentVisible_ && PDOCContextXObjectIsVisible(ocContext_, stream);
  // A hidden image still counts toward the bounding box when the machine draws all optional
  // content.
  if (visible || IPMachineOCDrawsAll()) AddToMarkBBox(unitSquare);
  if (!visible) return;
  Monitor({MonitorEvent::xObject, operands, roundOutward(state().ctm.map(unitSquare)), 0, stream});
  if (!draws_ || IPRectOutsideVisible(unitSquare)) return;
  // A missing or non-numeric side counts as 0 and a negative one by its magnitude, so the product
  // cannot lower the charge.
  const auto side = [&](BXAtom key) { return std::fabs(asNumber(entryOf(stream, key)).value_or(0)); };
  if (countsMarks()) chargeForImage(side(atoms::Width) * side(atoms::Height));

  const GroupReport imageGroup = GroupReport::ofXObject(*this, stream, "Image");
  const GroupReport opiGroup = GroupReport::ofOPI(*this, stream);
  DoImageXObject(stream);
}

void IPMachine::ExecInlineImage(Operands operands) {
  AddToMarkBBox(unitSquare);
  if (monitors())
    Monitor({MonitorEvent::inlineImage, operands, roundOutward(state().ctm.map(unitSquare)), 0, {}});
  if (!draws_ || !contentVisible_ || IPRectOutsideVisible(unitSquare)) return;
  InlineImageRecord& image = *operands.content().inlineImages[operands.record()];
  // The factor 1.0 makes the product a double: 65536 by 65536 samples would not fit in 32 bits.
  chargeForImage(1.0 * image.data.geometry.width * image.data.geometry.height);
  DrawInlineImage(image);
}

void IPMachine::chargeForImage(double samples) {
  // The first part depends on the samples, the second on the area covered, so a tiny image
  // stretched over the page still pays for painting. Either can raise, which is why callers charge
  // before they draw.
  charge(cost::ofEntering + cost::ofImageSample * samples);
  chargeForArea(unitSquare, cost::ofComplexPaint);
}

/* ---- Forms ---- */

void IPMachine::DoForm(KelObj stream, Operands operands) {
  const Resource<Form> form(stream);
  const graphics::Rect bounds = form->matrix.map(form->bounds);
  // Pushed before contentVisible_ is read, so that the form's own optional content decides. The
  // guard pops it on the early return and on a raise too.
  pushMembership(PDOCFormXObjectGetOCMD(stream));
  const auto pop = onExit([&] { popMembership(); });
  AddToMarkBBox(bounds);
  if (!contentVisible_) return;

  if (monitors())
    Monitor({MonitorEvent::xObject, operands, roundOutward(state().ctm.map(bounds)), 0, stream});
  // Text, monitors and font preloading need the content even where nothing shows, so the
  // visibility test spares only runs that merely draw.
  const bool isRead = callbacks.textProc || callbacks.monitorProc || settings.preloadFonts;
  if (isRead || (draws_ && !IPRectOutsideVisible(bounds))) RunForm(*form);
}

/* Runs a form XObject. A PostScript port may instead write the form itself, or replace it through OPI. */
void IPMachine::RunForm(const Form& form) {
  const KelObj stream = form.parser->owner();
  PrintPort* printer = settings.printing ? printPort_ : nullptr;
  // The port is offered the form only when it would look the same without the current state. If it
  // accepts, the content is not run here.
  if (printer && inheritsNothing(state()) && printer->DoFormXObject(stream)) return;

  // Must live until the content has run, since its destructor ends the OPI comments.
  const OPIScope opi(*this, stream, PrinterGroup::opiForm);
  if (opi.isDeclined()) return;
  const GroupReport opiGroup = GroupReport::ofOPI(*this, stream);
  // Noted before the run, which may compile the parser. The cached size is then updated once,
  // after the first run.
  const bool wasCompiled = form.parser->parsed();
  runFormContent(form);
  if (!wasCompiled) CachedResResize(form);
}

void IPMachine::runFormContent(const Form& form) {
  const KelObj stream = form.parser->owner();
  // Declared first and so destroyed last: the group is closed before the outer state returns.
  const SavedState saved(*this);
  /* A transparency group is `neutral` when grouping cannot affect the result. Its marks are then painted
   * directly onto the backdrop. */
  const bool neutral = !form.isolated && !form.knockout && !context_->inKnockoutGroup &&
                       state().fill.alpha == 1 && !state().softMask &&
                       state().blendMode == graphics::BlendMode::normal;
  // With an alpha of 0.5, for example, a group is needed: two overlapping marks painted directly
  // would show through each other, while a group fades them as one.
  const bool opensGroup = draws_ && form.isTransparencyGroup && !neutral;
  // Sends the outer alpha to the port before the group starts and before the state's transparency
  // is reset below.
  if (opensGroup) SendFillColor(false);
  // The bounds are in form space, so the matrix has to be applied before the clip.
  Concat(form.matrix);
  ClipToRect(form.bounds);
  // Charged while the state still holds the outer alpha, blend mode and soft mask, which raise the
  // price. After the reset below, the group would be charged as if it were opaque.
  if (opensGroup) chargeForArea(form.bounds, cost::ofGroup);

  NestedContent nested(*this, ContentKind::form, stream);
  IPMachineSetupColorEnvironment(*this, stream);
  // Marks inside start opaque and unmasked, since the group as a whole takes on the outer
  // settings.
  if (form.isTransparencyGroup) changeState().ResetTransparency();
  if (opensGroup) {
    // A blend space is passed only for an isolated group that names its own; otherwise the port
    // gets null.
    const bool ownSpace = form.isolated && context_->blendSpaceFromGroup;
    port().StartTransparencyGroup(form.bounds, ownSpace ? context_->blendSpace : nullptr, form.isolated,
                                  form.knockout);
    context_->inKnockoutGroup = form.knockout;
  }
  // Registered only after the group has started, so that a start that raises is not followed by an
  // end. It also closes the group when the content raises.
  const auto endGroup = onExit([&] {
    if (opensGroup) port().EndTransparencyGroup();
  });
  const GroupReport formGroup = GroupReport::ofXObject(*this, stream, "Form");
  nested.run(form.parser);
}

}  // namespace tovk
