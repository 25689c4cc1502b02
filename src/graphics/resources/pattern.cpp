/*
 * Builds pattern prototypes and turns them into paints for the port. A tiling prototype runs its
 * stream on a nested machine that draws into a recording port; a shading prototype takes its paint
 * and costs from the shading. MadePatternResCreate asks the prototype for a paint that suits the
 * start state of the running content and keeps that state's CTM. SetPaintOnPort then combines the
 * matrices with the current CTM, and recolors the paint first if the pattern is uncolored.
 */
#include "graphics/resources/pattern.h"

#include "graphics/interpreter/machine.h"
#include "graphics/interpreter/port_colors.h"
#include "graphics/resources/damage.h"
#include "graphics/resources/form.h"
#include "graphics/state.h"
#include "objects/type_tests.h"

namespace tovk {
namespace {

void requirePattern(bool condition) { require(condition, err::invalidPattern); }

/* Returns PaintType and TilingType as qel::PatternPaint flags. */
uint32_t readTypeFlags(KelObj stream) {
  constexpr uint32_t firstTilingType = 0x100; /* the flag of TilingType 1; those of 2 and 3 follow it */
  int32_t paintType = 1;
  optionally([&] { paintType = KelIntegerValue(KelDictGet(stream, atoms::PaintType)); });
  if (!expect(paintType == 1 || paintType == 2, err::invalidPattern)) paintType = 1;
  int32_t tilingType = asInteger(KelDictGet(stream, atoms::TilingType)).value_or(0);
  // A missing TilingType has become 0 above, so it fails this test as well and is replaced by 1.
  if (!expect(tilingType >= 1 && tilingType <= 3, err::invalidPattern)) tilingType = 1;
  // TilingType 3 gives 0x100 << 2 = 0x400, which is combined with the flag of the PaintType.
  return (paintType == 1 ? qel::PatternPaint::colored : qel::PatternPaint::uncolored) |
         firstTilingType << (tilingType - 1);
}

/* Reads XStep or YStep. A missing or zero step is reported and replaced by the cell size. */
double readStep(KelObj stream, BXAtom key, double cellSize) {
  const double step = asNumber(KelDictGet(stream, key)).value_or(0);
  // A negative step is kept, which is why the code that compares steps with sizes takes absolute
  // values.
  return expect(step != 0, err::invalidPattern) ? step : cellSize;
}

Resource<BXPatternPrototype> TilingPatternResCreate(KelObj stream, IPMachine& machine) {
  const Resource<TilingPatternPrototype> made = TilingPatternPrototype::readDictionary(stream);
  made->cell = newRecordingPort();
  IPMachine cell(machine, IPParser::make(stream), made->cell);
  // Both changes must precede Draw, which records the cell under this state. In an uncolored cell,
  // colors set by the content are ignored, because the color comes later from SetPaintOnPort.
  cell.changeState().patternCell = true;
  cell.changeState().colorIgnored = made->isUncolored();
  /* Tiles overlap where BBox exceeds XStep or YStep. A BBox of more than `manySteps` steps is usually an
   * overestimate, so the cell's marks are measured and the box is shrunk around them. */
  constexpr double manySteps = 2;
  // With an XStep of 100, a BBox 500 wide is measured because 500 > 200, and one 150 wide is not.
  cell.settings.measureBBox = made->bounds.width() > manySteps * std::fabs(made->xStep) ||
                              made->bounds.height() > manySteps * std::fabs(made->yStep);
  cell.Draw(made->bounds);
  // The margin is the sum of both steps: with steps of 100 and 50 the marks are grown by 150. The
  // intersection ensures that the box never becomes larger than the BBox.
  if (cell.settings.measureBBox)
    made->bounds = made->bounds & outset(cell.markBBox, std::fabs(made->xStep) + std::fabs(made->yStep));
  made->replayCost = cell.replayCost;
  return made;
}

Resource<BXPatternPrototype> ShadingPatternResCreate(KelObj dict) {
  const Resource<ShadingPatternPrototype> made = makeResource<ShadingPatternPrototype>();
  made->matrix = matrixEntry(dict);
  // A singular matrix raises here, unlike in a form, where it is accepted and paints nothing.
  require(made->matrix.determinant() != 0, err::wrongOperandType);
  made->shading = Resource<ShadingDict>(KelDictGet(dict, atoms::Shading));
  made->costOfUse = made->shading->costOfUse;
  made->replayCost = made->shading->costOfPage;
  return made;
}

}  // namespace

Resource<BXPatternPrototype> PatternResCreate(KelObj object, IPMachine& machine) {
  const KelObj type = KelDictGet(object, atoms::Type);
  expect(isNull(type) || isName(type, atoms::Pattern), err::wrongOperandType);
  switch (KelIntegerValue(KelDictGet(object, atoms::PatternType))) {
    case 1: return TilingPatternResCreate(object, machine);
    case 2: return ShadingPatternResCreate(object);
    default: BXRaise(err::invalidPattern);
  }
}

Resource<TilingPatternPrototype> TilingPatternPrototype::readDictionary(KelObj stream) {
  const Resource<TilingPatternPrototype> made = makeResource<TilingPatternPrototype>();
  requirePattern(isStream(stream));
  made->serial = ++graphicsState().lastPatternSerial;
  made->matrix = matrixEntry(stream);
  requirePattern(made->matrix.determinant() != 0);
  made->flags = readTypeFlags(stream);
  expect(KelDictKnown(stream, atoms::Resources), err::invalidPattern);
  // Must be read before the steps, which fall back to its width and height.
  made->bounds = rectEntry(stream);
  made->xStep = readStep(stream, atoms::XStep, made->bounds.width());
  made->yStep = readStep(stream, atoms::YStep, made->bounds.height());
  return made;
}

size_t TilingPatternPrototype::memorySize() const {
  constexpr size_t copies = 2; /* the cell, and the one in the paint that was made last */
  return typicalSize + copies * cell->size() * recordedCallSize;
}

CQELPaint TilingPatternPrototype::MakePaint(IPMachine& machine) {
  // The empty paint is a valid result: MadePatternResCreate stores it, and SetPaintOnPort uses an
  // invisible paint instead.
  if (bounds.empty()) return {};
  const IEGStateRec& start = *machine.execContext().startState;
  if (lastPaint_ && lastStyle_ == start.lineStyle()) return lastPaint_;
  // Charged only when a copy is really made, and before making it; the reuse above costs nothing.
  machine.chargeForCopy(cell->size());
  IEGStateRec opaque = start;
  opaque.ResetTransparency();
  opaque.patternCell = true;

  const CQELDisplayListPort list = newRecordingPort();
  clipToRect(*list, bounds);
  list->GSave();
  // Written ahead of the cell, so strokes that set no line parameters of their own use those the
  // content started with. This is why a stored paint may be reused only for an equal line style.
  IPMachineApplyStrokeParams(opaque, *list, machine.settings.zeroWidthLines);
  cell->PlayDisplayList(*list);
  list->GRestore();
  const CQELPaint paint = QELNewPatternServer({list, {}, bounds, xStep, yStep, {}, serial, flags});
  requirePattern(static_cast<bool>(paint));
  // Style and paint are stored together, and only after the paint has passed the check, so a
  // failure leaves the previous pair intact.
  lastStyle_ = start.lineStyle();
  return lastPaint_ = paint;
}

Resource<MadePattern> MadePattern::of(KelObj object, IPMachine& machine) {
  return Resource<MadePattern>::inContext(&machine.execContext(), object, machine);
}

Resource<MadePattern> MadePatternResCreate(KelObj object, IPMachine& machine) {
  const Resource<MadePattern> made = makeResource<MadePattern>();
  // The prototype goes to the top context, where all content streams of the run can share it,
  // while `of` keeps the paint in the context of the current stream.
  made->prototype = Resource<BXPatternPrototype>::inContext(&machine.topContext(), object, machine);
  const IEGStateRec& start = *machine.execContext().startState;
  made->paint = made->prototype->MakePaint(machine);
  made->matrix = start.ctm;
  made->hasInitialLineStyle = start.hasInitialLineStyle();
  if (made->paint) made->SetContainer(made->paint.get());
  return made;
}

void MadePattern::SetPaintOnPort(const IEColorRec& color, const ColorSpace* underlying,
                                 IPMachine& machine) const {
  const IEGStateRec& state = machine.state();
  const std::optional<qel::Matrix> toUser = state.ctm.inverse();
  // Without an inverse of the CTM the pattern cannot be placed, so it is painted invisibly, just
  // like a cell without area.
  CQELPaint colored = paint && toUser ? paint : invisiblePaint();
  if (colored == paint && prototype->isUncolored()) {
    requirePattern(underlying && underlying->space);
    colored = QELPaintServerRecolor(paint, underlying->space, color.components.data());
  }
  // Goes from pattern space through the CTM at the start of the content and back into current user
  // space. If the start CTM scales by 2 and the current one by 4, the factor is 2 / 4 = 0.5, so
  // later changes of the CTM do not move the pattern.
  machine.port().SetColorServer(colored, prototype->matrix * matrix * toUser.value_or(qel::Matrix()),
                                state.alphaIsShape);
}

CQELPaint QELPaintServerRecolor(const CQELPaint& pattern, const CQELColorSpace& space,
                                const float* components) {
  require(pattern->type == qel::Paint::pattern, err::invalidShading);
  // Valid only after the type test above. The parts are copied, so the shared pattern keeps its
  // own and can be recolored again.
  qel::PatternPaint::Parts parts = static_cast<const qel::PatternPaint&>(*pattern).parts;
  parts.underlying = constantPaint(space, components);
  const CQELPaint colored = QELNewPatternServer(std::move(parts));
  requirePattern(static_cast<bool>(colored));
  noteOriginalPaint(*colored, pattern);
  return colored;
}

}  // namespace tovk
