/*
 * Builds color spaces after checking that their arguments fit together, and answers questions
 * about them. The factories do the checking, so the queries rely on it: `entryAt` reads the table
 * and `marksNothing` follows `base` without testing them again. The more specific factories build
 * on the general ones: `makeProcessInk` goes through `makeSeparationOfColor` to `makeSeparation`.
 * An Indexed space can't have an Indexed base, and an alternate must be a process space, so a
 * chain of bases has at most two steps.
 */
#include "platform/graphics/color_space.h"

#include <algorithm>
#include <cstring>

namespace tovk::graphics {

ColorSpaceRef ColorSpace::device(Family family, uint32_t flags) {
  // Lab and the families after it need a profile, a base or a table, which a family and flags
  // can't supply.
  if (family > cmyk) return {};
  return TAVMake<ColorSpace>(family, flags);
}

ColorSpaceRef ColorSpace::deviceRgbWithBlack(FunctionRef undercolorRemoval, FunctionRef blackGeneration) {
  ColorSpaceRef space = device(rgb);
  space->undercolorRemoval = std::move(undercolorRemoval);
  space->blackGeneration = std::move(blackGeneration);
  return space;
}

ColorSpaceRef ColorSpace::calibrated(ProfileRef profile, uint32_t flags, std::vector<Interval> range) {
  if (!profile) return {};
  // The cast needs `color::Space` to number its spaces as `Family` numbers the first four
  // families; `spaceOf` relies on the same match.
  const auto family = static_cast<Family>(profile->space());
  // Lab needs explicit intervals, because `GetRange` reads an empty range as 0 to 1 for each
  // component.
  if (family == lab && range.empty()) range = {{0, 100}, {-100, 100}, {-100, 100}};
  // `GetRange` indexes a nonempty range without a check, so a range of the wrong length is refused
  // here.
  if (!range.empty() && static_cast<int>(range.size()) != color::channels(profile->space())) return {};
  ColorSpaceRef space = TAVMake<ColorSpace>(family, flags);
  space->profile = std::move(profile);
  space->range = std::move(range);
  return space;
}

ColorSpaceRef ColorSpace::makeIndexed(ColorSpaceRef base, std::vector<uint8_t> table, int entries,
                                      int bytesPerEntry) {
  // With at least one entry, the highest index, `entries - 1`, is never negative. Entries may be
  // wider than the base's color; the extra bytes are stepped over.
  if (!base || base->family == indexed || entries < 1 || entries > 65536 ||
      bytesPerEntry < base->NumColorComponents())
    return {};
  // A longer table is accepted: 256 entries of 3 bytes need at least 768. The cast widens the
  // product, which could overflow an int.
  if (table.size() < static_cast<size_t>(entries) * bytesPerEntry) return {};
  ColorSpaceRef space = TAVMake<ColorSpace>(indexed, 0u);
  space->base = std::move(base);
  space->table = std::move(table);
  space->entries = entries;
  space->bytesPerEntry = bytesPerEntry;
  return space;
}

ColorSpaceRef ColorSpace::makeSeparation(CTAVStringAtom name, ColorSpaceRef alternate, FunctionRef tint,
                                         bool isSpot, uint32_t flags) {
  // A process alternate ensures that a single tint evaluation reaches a color that
  // `ProcessConverter` accepts.
  if (!alternate || !alternate->isProcess() || !tint || tint->GetDimIn() != 1 ||
      tint->GetDimOut() < alternate->NumColorComponents())
    return {};
  ColorSpaceRef space = TAVMake<ColorSpace>(separation, flags);
  space->colorants = {std::move(name)};
  space->base = std::move(alternate);
  space->tint = std::move(tint);
  space->isSpot = isSpot;
  return space;
}

ColorSpaceRef ColorSpace::makeDeviceN(std::vector<CTAVStringAtom> names, ColorSpaceRef alternate,
                                      FunctionRef tint) {
  // `mostComponents` also sizes the fixed arrays that hold one color during conversion, so a
  // longer list of names must not get through.
  if (names.empty() || names.size() > mostComponents || !alternate || !alternate->isProcess()) return {};
  if (!tint || tint->GetDimIn() != static_cast<int>(names.size()) ||
      tint->GetDimOut() < alternate->NumColorComponents())
    return {};
  ColorSpaceRef space = TAVMake<ColorSpace>(deviceN, 0u);
  space->colorants = std::move(names);
  space->base = std::move(alternate);
  space->tint = std::move(tint);
  return space;
}

namespace {

/* Returns paper white in `space`; this is also the color of the None colorant. */
std::vector<float> paper(const ColorSpace& space) {
  std::vector<float> color(space.NumColorComponents(), space.family == ColorSpace::cmyk ? 0.0f : 1.0f);
  if (space.family == ColorSpace::lab) color = {100, 0, 0};
  return color;
}

}  // namespace

ColorSpaceRef ColorSpace::makeSeparationOfColor(CTAVStringAtom name, ColorSpaceRef alternate,
                                                std::vector<float> fullInk, bool isSpot, uint32_t flags) {
  if (!alternate || !alternate->isProcess() ||
      fullInk.size() < static_cast<size_t>(alternate->NumColorComponents()))
    return {};
  fullInk.resize(alternate->NumColorComponents());
  // Tint 0 gives paper and tint 1 gives `fullInk`, which was cut to the alternate's length so that
  // both ends match. This must come before `alternate` is moved away below.
  const FunctionRef tint = InterpolationFunction::make({0, 1}, {}, {paper(*alternate), fullInk, 1});
  ColorSpaceRef space = makeSeparation(std::move(name), std::move(alternate), tint, isSpot, flags);
  if (space) space->fullInk = std::move(fullInk);
  return space;
}

/* Indexed by family: gray, RGB and CMYK. */
static constexpr const char* processInks[3][4] = {
    {"Gray"}, {"Red", "Green", "Blue"}, {"Cyan", "Magenta", "Yellow", "Black"}};

int ColorSpace::inkNamed(const CTAVStringAtom& name) const {
  // Testing the family in the loop condition keeps Lab and the special spaces from indexing past
  // the three rows of `processInks`.
  for (int i = 0; family <= cmyk && i < NumColorComponents(); ++i)
    if (name.text() && std::strcmp(name.text(), processInks[family][i]) == 0) return i;
  return -1;
}

ColorSpaceRef ColorSpace::makeProcessInk(ColorSpaceRef process, int component) {
  if (!process || process->family > cmyk || component < 0 || component >= process->NumColorComponents())
    return {};
  std::vector<float> full = paper(*process);
  // Full ink is paper with one component flipped: Black in CMYK is 0, 0, 0, 1, while Red in RGB is
  // 0, 1, 1, because ink takes light away.
  full[component] = 1 - full[component];
  return makeSeparationOfColor(processInks[process->family][component], process, std::move(full), false);
}

ColorSpaceRef ColorSpace::makeNChannel(std::vector<ColorSpaceRef> inks, ColorSpaceRef alternate,
                                       FunctionRef tint) {
  if (inks.empty() || inks.size() > mostComponents) return {};
  std::vector<CTAVStringAtom> names;
  for (const ColorSpaceRef& ink : inks) {
    // A Separation space has exactly one colorant, so the first name is all there is to collect.
    if (!ink || ink->family != separation) return {};
    names.push_back(ink->colorants[0]);
  }
  // With a tint transform, `makeDeviceN` checks it against copies of the names and the alternate.
  // Without one, the alternate comes from the first ink, which must be read before `inks` is
  // moved.
  ColorSpaceRef space = tint ? makeDeviceN(names, alternate, tint) : TAVMake<ColorSpace>(deviceN, 0u);
  if (!space) return {};
  space->colorants = std::move(names);
  if (!tint) space->base = inks[0]->base;
  space->channels = std::move(inks);
  return space;
}

bool ColorSpace::marksNothing() const {
  if (family == indexed) return base->marksNothing();
  // A process space has no colorants, and `all_of` is true for an empty list, so process spaces
  // must be ruled out first.
  return !isProcess() && std::all_of(colorants.begin(), colorants.end(), [](const CTAVStringAtom& name) {
    return name.text() && std::string_view(name.text()) == "None";
  });
}

int ColorSpace::NumColorComponents() const {
  switch (family) {
    case gray:
    case indexed:
    case separation: return 1;
    case rgb:
    case lab: return 3;
    case cmyk: return 4;
    case deviceN: return static_cast<int>(colorants.size());
  }
  return 0;
}

Interval ColorSpace::GetRange(int component) const {
  if (family == indexed) return {0, static_cast<float>(entries - 1)};
  return range.empty() ? Interval{0, 1} : range[component];
}

const uint8_t* ColorSpace::entryAt(float index) const {
  // A negative index or NaN fails the comparison and selects entry 0. With 16 entries, 3.9 selects
  // entry 3 and 20.7 selects entry 15.
  const size_t entry = index > 0 ? static_cast<size_t>(std::min(index, GetRange(0).high)) : 0;
  return &table[entry * bytesPerEntry];
}

std::vector<float> ColorSpace::initialColor() const {
  std::vector<float> color(NumColorComponents(), family == separation || family == deviceN ? 1.0f : 0.0f);
  if (family == cmyk) color[3] = 1;
  // Zero may lie outside a component's range: if a Lab space limits a to 10 to 100, its initial a
  // is 10.
  for (size_t i = 0; i < color.size(); ++i)
    color[i] = std::clamp(color[i], GetRange(static_cast<int>(i)).low, GetRange(static_cast<int>(i)).high);
  return color;
}

bool ColorSpaceEqual(const ColorSpace& a, const ColorSpace& b) {
  if (&a == &b) return true;
  // Two profiles are compared by content, but a missing one equals only another missing one. Bases
  // follow the same rule, recursively.
  const bool sameProfile = a.profile && b.profile ? a.profile->equals(*b.profile) : a.profile == b.profile;
  const bool sameBase = a.base && b.base ? ColorSpaceEqual(*a.base, *b.base) : a.base == b.base;
  return a.family == b.family && a.HasAlpha() == b.HasAlpha() && sameProfile && sameBase &&
         a.range == b.range && a.table == b.table && a.entries == b.entries && a.colorants == b.colorants &&
         FunctionEqual(a.tint, b.tint) && FunctionEqual(a.undercolorRemoval, b.undercolorRemoval) &&
         FunctionEqual(a.blackGeneration, b.blackGeneration);
}

}  // namespace tovk::graphics
