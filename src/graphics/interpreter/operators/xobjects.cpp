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

BXAtom xObjectKind(KelObj stream) {
  const BXAtom special = nameOf(stream, atoms::Subtype2);
  return special != BXAtomNull ? special : nameOf(stream, atoms::Subtype);
}

void sendPostScript(IPMachine& machine, KelObj stream) {
  if (machine.printPort()) return machine.printPort()->DoPSXObject(stream);
  const OpenPrinterGroup group(machine.port(), PrinterGroup::postScript, stream);
}

/* Returns the number of samples, counting bilevel ones in part. */
double samplesOf(KelObj image) {
  const auto number = [&](BXAtom key) { return std::fabs(asNumber(entryOf(image, key)).value_or(0)); };
  const bool isBilevel =
      number(atoms::BitsPerComponent) == 1 || asBoolean(entryOf(image, atoms::ImageMask)).value_or(false);
  return number(atoms::Width) * number(atoms::Height) * (isBilevel ? cost::bilevelPart : 1);
}

bool isJPX(KelObj image) {
  KelObj filter = entryOf(image, atoms::Filter);
  if (lengthOf(filter) > 0) filter = KelArrayGet(filter, lengthOf(filter) - 1);
  return isName(filter, atoms::JPXDecode);
}

/* The font and leading are not considered, since a form with text sets its own. */
bool hasInitialTextStyle(const TextParameters& text) {
  const TextParameters initial;
  return text.charSpacing == initial.charSpacing && text.wordSpacing == initial.wordSpacing &&
         text.horizontalScale == initial.horizontalScale && text.rise == initial.rise &&
         text.renderMode == initial.renderMode;
}

/* A form that has not been parsed may show text, and so may the forms within a form. */
bool mayShowText(const IPParser& form) {
  return !form.parsed() || form.content().has(Operator::beginText) || form.content().has(Operator::doXObject);
}

/* Whether the form inherits only initial colors, line style and text style. Only then does it look the same
 * when the printer caches it and runs it without this graphics state. */
bool inheritsNothing(const IPParser& form, const IEGStateRec& state) {
  auto isInitial = [](const IEColorRec& color) {
    return color.space->Family() != atoms::Pattern && color.space->IsBlack(color.components.data()) &&
           !color.overprint;
  };
  return isInitial(state.fill) && isInitial(state.stroke) && !state.colorIgnored &&
         state.hasInitialLineStyle() && (hasInitialTextStyle(state.text) || !mayShowText(form));
}

}  // namespace

void IPMachine::OpDo(Operands operands) {
  if (execContext_->runMode == RunMode::skipXObjects) return;
  if (const KelObj stream = ResolveXObject(operands.name()); !isNull(stream)) DoXObject(stream, operands);
}

/* Returns the XObject of that name. Reports an error and returns the null object when there is none. */
KelObj IPMachine::ResolveXObject(KelObj name) {
  KelObj stream = kelNullObj;
  unlessDamaged([&] { stream = IPMachineLookupResource(atoms::XObject, name); });
  if (isStream(stream)) return stream;
  ReportError(err::xObjectNotFound, name);
  return kelNullObj;
}

void IPMachine::DoXObject(KelObj stream, Operands operands) {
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

/* ---- RunMode::xobjectsOnly. All `bounds` are in user space. ---- */

/* Notes the area of an XObject that is about to be drawn. Past a limit, further areas are joined to the last
 * one, so that IPVisibleRectsIntersect stays quick. */
void IPMachine::noteXObjectBounds(const graphics::Rect& bounds) {
  constexpr size_t mostAreas = 256;
  if (execContext_->runMode != RunMode::xobjectsOnly) return;
  Vector<graphics::Rect>& areas = execContext_->xobjectBounds;
  if (areas.size() < mostAreas) areas.push_back(noBounds);
  areas.back() = unite(areas.back(), roundOutward(IPMachineRectToDevice(bounds)));
}

/* Whether a mark lies over an XObject that was drawn before it, and so has to be drawn again. */
bool IPMachine::IPVisibleRectsIntersect(const graphics::Rect& bounds) const {
  const graphics::Rect mark = mapBounds(bounds, state().ctm);
  return std::ranges::any_of(execContext_->xobjectBounds,
                             [&](const graphics::Rect& area) { return !holdsNothing(area & mark); });
}

/* ---- Images ---- */

void IPMachine::DoImage(KelObj stream, Operands operands) {
  if (!draws_ && !settings.measureBBox && !callbacks.monitorProc) return;
  const bool visible = contentVisible_ && PDOCContextXObjectIsVisible(ocContext_, stream);
  if (visible || IPMachineOCDrawsAll()) IPMachineAddToMarkBBox(unitSquare);
  if (!visible) return;
  Monitor({MonitorEvent::xObject, operands, roundOutward(IPMachineRectToDevice(unitSquare)), 0, stream});
  if (!draws_ || IPRectOutsideVisible(unitSquare)) return;
  noteXObjectBounds(unitSquare);
  constexpr double mostCached = 1 << 24; /* samples; a larger image is decoded anew each time */
  constexpr double wholeJPX = 4;         /* for the screen, JPEG 2000 is decoded at a lower resolution */
  double samples = samplesOf(stream) + samplesOf(entryOf(stream, atoms::SMask));
  if (settings.printing && isJPX(stream)) samples *= wholeJPX;
  const bool decodes = budget->isFirst(stream) || samples > mostCached;
  chargeForImage(samples * (decodes ? cost::ofDecodedSample : cost::ofCachedSample));

  const GroupReport imageGroup = GroupReport::ofXObject(*this, stream, "Image");
  const GroupReport opiGroup = GroupReport::ofOPI(*this, stream);
  DoImageXObject(stream);
}

void IPMachine::ExecInlineImage(Operands operands) {
  IPMachineAddToMarkBBox(unitSquare);
  if (monitors())
    Monitor({MonitorEvent::inlineImage, operands, roundOutward(IPMachineRectToDevice(unitSquare)), 0, {}});
  if (!draws_ || !contentVisible_ || IPRectOutsideVisible(unitSquare)) return;
  if (execContext_->runMode == RunMode::xobjectsOnly && !IPVisibleRectsIntersect(unitSquare)) return;
  InlineImageRecord& image = operands.content().IPParserGetInlineImage(operands.record());
  chargeForImage(cost::ofDecodedSample * image.data.geometry.width * image.data.geometry.height);
  DrawInlineImage(image);
}

void IPMachine::chargeForImage(double costOfSamples) {
  charge(cost::ofEntering + costOfSamples * (settings.printing ? cost::printingFactor : 1));
  chargeForArea(unitSquare, state().ctm.axisParallel() ? cost::ofComplexPaint : cost::ofSlowPaint);
}

/* ---- Forms ---- */

void IPMachine::DoForm(KelObj stream, Operands operands) {
  const Resource<Form> form(stream);
  const graphics::Rect bounds = form->matrix.map(form->bounds);
  IPMachinePushOCMD(PDOCFormXObjectGetOCMD(stream));
  const auto pop = onExit([&] { IPMachinePopOCMD(); });
  IPMachineAddToMarkBBox(bounds);
  if (!contentVisible_) return;

  if (monitors())
    Monitor({MonitorEvent::xObject, operands, roundOutward(IPMachineRectToDevice(bounds)), 0, stream});
  noteXObjectBounds(bounds);
  const bool isRead = callbacks.textProc || callbacks.monitorProc || settings.preloadFonts;
  if (isRead || (draws_ && !IPRectOutsideVisible(bounds))) RunForm(*form);
}

/* Runs a form XObject. A PostScript port may instead write the form itself, or replace it through OPI. */
void IPMachine::RunForm(const Form& form) {
  const KelObj stream = form.parser->owner();
  PrintPort* printer = settings.printing ? printPort_ : nullptr;
  if (printer && inheritsNothing(*form.parser, state()) && printer->DoFormXObject(stream)) return;

  const OPIScope opi(*this, stream, PrinterGroup::opiForm);
  if (opi.isDeclined()) return;
  const GroupReport opiGroup = GroupReport::ofOPI(*this, stream);
  const bool wasCompiled = form.parser->parsed();
  runFormContent(form);
  if (!wasCompiled) CachedResResize(form);
}

void IPMachine::runFormContent(const Form& form) {
  const KelObj stream = form.parser->owner();
  const SavedState saved(*this);
  /* A transparency group is `neutral` when grouping cannot affect the result. Its marks are then painted
   * directly onto the backdrop. */
  const bool neutral = !form.isolated && !form.knockout && !execContext_->inKnockoutGroup &&
                       state().fill.alpha == 1 && !state().softMask &&
                       state().blendMode == graphics::BlendMode::normal;
  const bool opensGroup = draws_ && form.isTransparencyGroup && !neutral;
  if (opensGroup) SendFillColor(false);
  IPMachineConcat(form.matrix);
  ClipToRect(form.bounds);
  if (opensGroup)
    chargeForArea(form.bounds, execContext_->inKnockoutGroup ? cost::ofSlowestPaint
                               : form.knockout               ? cost::ofSlowPaint
                                                             : 2 * cost::ofComplexPaint);

  NestedContent nested(*this, ContentKind::form, stream);
  IPMachineSetupColorEnvironment(*this, stream);
  if (form.isTransparencyGroup) changeState().ResetTransparency();
  if (opensGroup) {
    const bool ownSpace = form.isolated && execContext_->blendSpaceFromGroup;
    port().StartTransparencyGroup(form.bounds, ownSpace ? execContext_->blendSpace : nullptr, form.isolated,
                                  form.knockout);
    execContext_->inKnockoutGroup = form.knockout;
  }
  const auto endGroup = onExit([&] {
    if (opensGroup) port().EndTransparencyGroup();
  });
  const GroupReport formGroup = GroupReport::ofXObject(*this, stream, "Form");
  nested.run(form.parser);
}

}  // namespace tovk
