/*
 * Gathers the process inks and spot colors of a job and writes them as DSC comments. The mark and
 * collect methods set a flag for each process ink and list each spot color under its name, with
 * CMYK or RGB values where they can be found. The write methods print what has been gathered by
 * then, so collecting must come first. Flags are set and not cleared, so the marks of all calls
 * add up.
 */
#include "printing/job/document_colors.h"

#include <algorithm>

#include "graphics/color/color_space.h"
#include "objects/images/color_components.h"
#include "printing/port/color/color_setting.h"
#include "printing/port/color/device_space.h"
#include "printing/port/opi/opi_info.h"

namespace tovk {
namespace {

using Space = graphics::ColorSpace;

// The order is that of the flags in process_ and of the components of a CMYK color, which share
// one index.
constexpr BXAtom processInks[] = {atoms::Cyan, atoms::Magenta, atoms::Yellow, atoms::Black};
constexpr int rgbComponents = 3, cmykComponents = 4;

// Without a list, or with an empty one, every color prints. Otherwise the color needs a plate of
// its own in the state kPDPlatePrints.
bool isPrinted(BXAtom name, const PrintPlateListRec* list) {
  return !list || list->count == 0 ||
         std::any_of(list->plates, list->plates + list->count, [&](const auto& plate) {
           return plate.colorant == name && plate.state == kPDPlatePrints;
         });
}

/* Returns the Separation space for `colorant` from a DeviceN space's Colorants attribute, or null. */
CQELColorSpace ownSpaceOf(KelObj deviceN, BXAtom colorant) {
  // The attributes are the optional fifth element of a DeviceN array, so an array of four has
  // none.
  constexpr int32_t attributes = 4;
  const KelObj object = lengthOf(deviceN) > attributes
                            ? entryOf(entryOf(KelArrayGet(deviceN, attributes), atoms::Colorants), colorant)
                            : kelNullObj;
  CQELColorSpace space;
  // A damaged space leaves `space` null, and one that is not a Separation is turned down below.
  if (!isNull(object)) unlessDamaged([&] { space = Resource<ColorSpace>(object)->space; });
  return space && space->family == Space::separation ? space : CQELColorSpace();
}

}  // namespace

int processIndexOf(BXAtom colorant) {
  const auto found = std::find(std::begin(processInks), std::end(processInks), colorant);
  return found == std::end(processInks) ? -1 : static_cast<int>(found - processInks);
}

BXAtom colorantAtom(const CTAVStringAtom& name) { return atomFromText(name.text() ? name.text() : ""); }

void DocumentColors::MarkProcessPlate(BXAtom colorant) {
  // All stands for every plate; a spot color's name changes no flag.
  if (colorant == atoms::All) process_.fill(true);
  if (const int index = processIndexOf(colorant); index >= 0) process_[static_cast<size_t>(index)] = true;
}

void DocumentColors::MarkPlatesUsedByColorSpace(const Space& space, std::span<const float> values) {
  // `paper` is the value that leaves the sheet blank: 1 for gray, 0 for an ink. A missing value
  // counts as painting, so empty `values` mark every ink the space can reach, while CMYK 0, 0.5,
  // 0, 0 marks Magenta alone.
  auto paints = [&](size_t component, float paper) {
    return component >= values.size() || values[component] != paper;
  };
  switch (space.family) {
    case Space::gray:
      if (paints(0, 1)) MarkProcessPlate(atoms::Black);
      break;
    case Space::cmyk:
      for (size_t ink = 0; ink < process_.size(); ++ink) process_[ink] = process_[ink] || paints(ink, 0);
      break;
    case Space::separation:
    case Space::deviceN:
      for (size_t ink = 0; ink < space.colorants.size(); ++ink)
        if (paints(ink, 0)) MarkProcessPlate(colorantAtom(space.colorants[ink]));
      break;
    case Space::indexed:
      // Judges the palette color and not the index; without an index, the base space is marked as
      // a whole.
      MarkPlatesUsedByColorSpace(*space.base,
                                 values.empty() ? std::vector<float>() : lookUpColor(space, values[0]));
      break;
    // Other families, RGB among them, may end up on any process plate, whatever the values.
    default: process_.fill(true);
  }
}

bool DocumentColors::PSColorIsKnown(BXAtom name) const {
  return IsProcessColorantName(name) || name == atoms::All || name == atoms::None || names_.contains(name);
}

// Does not look for duplicates: callers check PSColorIsKnown first. The list keeps the order and
// the set answers the lookups, so both must change together.
void DocumentColors::add(const CustomColor& color) {
  custom_.push_back(color);
  names_.insert(color.name);
}

// The first definition of a name wins. With a null `cmyk` the color has 0 components and appears
// only under DocumentCustomColors.
void DocumentColors::PSAddCustomColorCMYK(BXAtom name, const float* cmyk) {
  if (IsProcessColorantName(name)) MarkProcessPlate(name);
  if (PSColorIsKnown(name)) return;
  CustomColor color{name, cmyk ? cmykComponents : 0, {}};
  if (cmyk) std::copy_n(cmyk, cmykComponents, color.values.begin());
  add(color);
}

// Finds the equivalent by running the tint transform with colorant `index` at full strength and
// the others at 0: index 2 gives the tints 0, 0, 1. An RGB result is kept, and any other is
// brought to CMYK. The RGB path adds the color unchecked, so the name must not be known yet.
void DocumentColors::PSAddCustomColor(BXAtom name, const Space& space, size_t index) {
  if (!space.tint || !space.base) return PSAddCustomColorCMYK(name, nullptr);
  ColorComponents tints = {}, alternate = {};
  tints[index] = 1;
  space.tint->ApplyFunction(tints.data(), alternate.data());
  std::vector<float> values(alternate.begin(), alternate.begin() + space.base->NumColorComponents());
  if (space.base->family == Space::rgb) return add({name, rgbComponents, {values[0], values[1], values[2]}});
  if (space.base->family != Space::cmyk)
    values = graphics::ConvertOneColor(space.base, newDeviceSpace(Space::cmyk), values, {});
  PSAddCustomColorCMYK(name, values.data());
}

void DocumentColors::PSCollectSpaceColors(KelObj object) {
  const BXAtom family = isArray(object) ? colorSpaceFamily(object) : BXAtomNull;
  if (family != atoms::Separation && family != atoms::DeviceN) return;
  const CQELColorSpace space = Resource<ColorSpace>(object)->space;
  const bool hasNone =
      std::count(space->colorants.begin(), space->colorants.end(), CTAVStringAtom("None")) > 0;
  for (size_t i = 0; i < space->colorants.size(); ++i) {
    const BXAtom name = colorantAtom(space->colorants[i]);
    // Comes before the check below, which would skip process inks unmarked.
    if (IsProcessColorantName(name)) MarkProcessPlate(name);
    if (PSColorIsKnown(name)) continue;
    // The colorant's own Separation space is preferred to the shared transform, and has one
    // component, hence index 0. In a space that also names None, a colorant without such a space
    // is not listed.
    if (const CQELColorSpace own = ownSpaceOf(object, name))
      PSAddCustomColor(name, *own, 0);
    else if (!hasNone)
      PSAddCustomColor(name, *space, i);
  }
}

void DocumentColors::PSCollectOPIColors(KelObj opi) {
  const OPIInfo owner(opi);
  const PDOPIInfo& info = owner.get();
  if (info.version == kPDOPIVersion20) {
    // Version 2.0 inks are added by name only; version 1.3 brings CMYK values, if its color is
    // present.
    for (int32_t i = 0; i < info.fields.v20->numInks; ++i)
      PSAddCustomColorCMYK(atomFromText(info.fields.v20->inks[i].name), nullptr);
  } else if (info.fields.v13->present & kPDOPI13Color) {
    PSAddCustomColorCMYK(atomFromText(info.fields.v13->colorName), info.fields.v13->color);
  }
}

void DocumentColors::PSEmitCustomColor(PSOutput& out, const CustomColor& color) {
  // `write` does not format, so two percent signs here match four in `print`.
  out.write(color.components == rgbComponents ? "%%+  " : "%%+ ");
  for (int i = 0; i < color.components; ++i) out.printText("%F ", color.values[static_cast<size_t>(i)]);
  out.print("%C\n", color.name);
}

void DocumentColors::PSEmitColorName(PSOutput& out, const CustomColor& color) {
  out.print("%%%%+ %C\n", color.name);
}

void DocumentColors::writeCustomColors(PSOutput& out, const PrintPlateListRec* plates) const {
  auto list = [&](const char* heading, std::optional<int> components) {
    for (const CustomColor& color : custom_) {
      // An empty `components` lets each color through, so the first list also names those without
      // values.
      if (components.value_or(color.components) != color.components || !isPrinted(color.name, plates))
        continue;
      // The heading goes out with the first color that passes and is then null, so a list without
      // colors has no heading.
      if (heading) out.print("%%%%%s:\n", std::exchange(heading, nullptr));
      if (components)
        PSEmitCustomColor(out, color);
      else
        PSEmitColorName(out, color);
    }
  };
  list("DocumentCustomColors", std::nullopt);
  list("CMYKCustomColor", cmykComponents);
  list("RGBCustomColor", rgbComponents);
}

void DocumentColors::writeProcessColors(PSOutput& out) const {
  out.write("%%DocumentProcessColors:");
  for (size_t ink = 0; ink < process_.size(); ++ink)
    if (process_[ink]) out.print(" %a", processInks[ink]);
  out.print("\n");
}

}  // namespace tovk
