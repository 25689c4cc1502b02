/*
 * Turns a soft-mask dictionary into a paint whose group has been recorded as a display list.
 * SoftMask::of looks in the cache, and SoftMaskResCreate does the building: it reads the kind,
 * transfer function, form, color space and backdrop, then runs the form in an inner machine
 * through recordGroup. Only a missing dictionary, group stream or paint is refused here with
 * requireSoftMask; other irregularities are reported and a default is used. The costs gathered
 * during the recording are stored in the finished mask.
 */
#include "graphics/resources/soft_mask.h"

#include "graphics/interpreter/machine.h"
#include "graphics/interpreter/port_colors.h"
#include "graphics/resources/damage.h"
#include "graphics/resources/form.h"
#include "objects/accessors.h"
#include "objects/type_tests.h"

namespace tovk {
namespace {

using MaskParts = qel::SoftMaskPaint::Parts;

void requireSoftMask(bool condition) { require(condition, err::invalidSoftMask); }

/* Returns the color space of the mask's group. Without a CS entry, an alpha mask uses DeviceGray; for a
 * luminosity mask that is an error, and the space is guessed from the length of the backdrop color. */
CQELColorSpace readGroupSpace(KelObj group, qel::SoftMaskPaint::Kind kind, KelObj backdrop) {
  if (const KelObj object = entryOf(group, atoms::CS); !isNull(object)) {
    // A space that is not a process space is reported, and control then falls through to the guess
    // below, for alpha masks too.
    const CQELColorSpace space = Resource<ColorSpace>(object)->space;
    if (expect(space && space->isProcess(), err::invalidSoftMask)) return space;
  } else if (kind == qel::SoftMaskPaint::alpha) {
    return deviceColorSpace(1)->space;
  } else {
    reportDamage(err::invalidSoftMask);
  }
  // Four numbers give a space of four components and one number gives gray; any other length, such
  // as 0 or 2, gives three components.
  const int32_t components = lengthOf(backdrop);
  return deviceColorSpace(components == 1 || components == 4 ? components : 3)->space;
}

/* Reads the BC entry. The default is the initial color of `space`, normally black. */
std::vector<float> readBackdrop(KelObj array, const qel::ColorSpace& space) {
  // The size and defaults come from `space`, so the space has to be settled before the backdrop is
  // read.
  std::vector<float> backdrop = space.initialColor();
  if (!isNull(array)) optionally([&] { readNumbersOver(backdrop, array); });
  return backdrop;
}

/* The mask's group inherits the colors and line parameters in effect at the gs operator, but not the
 * transparency. */
void inheritState(const IPMachine& outer, IPMachine& inner) {
  const IEGStateRec& given = outer.state();
  IEGStateRec& state = inner.changeState();
  for (IEColorRec IEGStateRec::* color : {&IEGStateRec::fill, &IEGStateRec::stroke}) {
    // A Pattern color is not passed on; the inner machine keeps the color it started with.
    if ((given.*color).space->Family() == atoms::Pattern) continue;
    (state.*color).space = (given.*color).space;
    (state.*color).components = (given.*color).components;
  }
  state.lineWidth = given.lineWidth;
  state.lineCap = given.lineCap;
  state.lineJoin = given.lineJoin;
  state.miterLimit = given.miterLimit;
  state.dash = given.dash;
  // The fields above were assigned directly, so the stroke parameters still have to be applied to
  // the inner port.
  IPMachineApplyStrokeParams(state, inner.port(), outer.settings.zeroWidthLines);
}

/* Runs the mask's form into a new display list, and adds what replaying that list costs to the two costs. */
CQELDisplayListPort recordGroup(const Form& form, KelObj group, const CQELColorSpace& space,
                                IPMachine& machine, double& costOfUse, double& replayCost) {
  const auto flag = [&](BXAtom key) { return asBoolean(entryOf(group, key)).value_or(false); };
  const CQELDisplayListPort list = newRecordingPort();
  // A form matrix without an inverse gives an empty list and adds nothing to the costs.
  if (!form.matrix.inverse()) return list;
  // The group's box is mapped by hand because the matrix is concatenated only afterwards; the clip
  // that follows can use the form's own coordinates.
  list->StartTransparencyGroup(form.matrix.map(form.bounds), space, flag(atoms::I), flag(atoms::K));
  list->Concat(form.matrix);
  clipToRect(*list, form.bounds);
  IPMachine inner(machine, form.parser, list);
  // Must be set before Draw: the value is optional, and it is dereferenced after the run.
  inner.maskPaintCost = 0;
  inheritState(machine, inner);
  inner.Draw(form.bounds);
  list->EndTransparencyGroup();
  // The names cross here: the inner machine's replayCost goes into costOfUse, while replayCost
  // receives its maskPaintCost.
  costOfUse += inner.replayCost;
  replayCost += *inner.maskPaintCost;
  return list;
}

}  // namespace

SoftMask::SoftMask(TAVRef<qel::SoftMaskPaint> made) : paint(std::move(made)) {
  // Tests the member, since `made` has already been moved from, and comes before the paint is
  // used.
  requireSoftMask(static_cast<bool>(paint));
  SetContainer(paint.get());
}

size_t SoftMask::memorySize() const { return typicalSize + paint->parts.group->size() * recordedCallSize; }

Resource<SoftMask> SoftMask::of(KelObj dict, IPMachine& machine) {
  return Resource<SoftMask>::inContext(&machine.topContext(), dict, machine);
}

Resource<SoftMask> SoftMaskResCreate(KelObj dict, IPMachine& machine) {
  requireSoftMask(isDict(dict));
  const KelObj type = KelDictGet(dict, atoms::Type);
  expect(isNull(type) || isName(type, atoms::Mask), err::invalidSoftMask);
  // Stays in force when S is missing or not a name. Any name other than Alpha also ends up as
  // luminosity below.
  BXAtom subtype = atoms::Luminosity;
  optionally([&] { subtype = KelNameValue(KelDictGet(dict, atoms::S)); });
  expect(subtype == atoms::Alpha || subtype == atoms::Luminosity, err::invalidSoftMask);

  MaskParts parts;
  parts.kind = subtype == atoms::Alpha ? qel::SoftMaskPaint::alpha : qel::SoftMaskPaint::luminosity;
  if (const KelObj object = KelDictGet(dict, atoms::TR); !isNull(object))
    optionally([&] {
      const Resource<Function> transfer = readTransferFunction(object);
      // Identity leaves `transfer` empty, as does a function that cannot be read.
      if (transfer->name != atoms::Identity) parts.transfer = transfer->function;
    });

  const KelObj stream = KelDictGet(dict, atoms::G);
  requireSoftMask(isStream(stream));
  const KelObj group = dictOf(stream, atoms::Group);
  expect(nameOf(group, atoms::S) == atoms::Transparency, err::invalidSoftMask);
  const Resource<Form> form(stream);
  parts.matrix = form->matrix;
  parts.box = form->bounds;
  const KelObj backdrop = KelDictGet(dict, atoms::BC);
  parts.space = readGroupSpace(group, parts.kind, backdrop);
  if (parts.kind == qel::SoftMaskPaint::luminosity) parts.backdrop = readBackdrop(backdrop, *parts.space);
  // The replay cost starts at two complex paints, so even a mask with an empty group is not free
  // to paint.
  double costOfUse = 0, replayCost = 2 * cost::ofComplexPaint;
  // Has to precede the move of `parts` into the paint; the costs wait in locals until the mask
  // exists.
  parts.group = recordGroup(*form, group, parts.space, machine, costOfUse, replayCost);
  const Resource<SoftMask> mask = makeResource<SoftMask>(QELNewSoftMaskServer(std::move(parts)));
  mask->costOfUse = costOfUse;
  mask->replayCost = replayCost;
  return mask;
}

}  // namespace tovk
