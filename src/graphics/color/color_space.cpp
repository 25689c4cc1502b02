/*
 * Implements the operations that color spaces share, and the ones that families override: clamping
 * operands to component ranges, choosing initial colors, looking up palette entries and testing
 * for black or white. Ranges come from the wrapped graphics-layer space, which a Pattern space
 * lacks, so its component count of 0 and its own InitialColor keep it from being dereferenced.
 * Helpers build device spaces by component count and wrap profiles as ICCBased spaces with such a
 * device space as alternate.
 */
#include "graphics/color/color_space.h"

#include <algorithm>

#include "graphics/color/profiles.h"

namespace tovk {
namespace {

/* NaN becomes the lower bound. */
float clampTo(qel::Interval range, float value) {
  // Comparisons with NaN are false, so the condition picks range.low; std::max(value, range.low)
  // would return the NaN. In a range of 0 to 1, 1.7 gives 1.
  return std::min(value > range.low ? value : range.low, range.high);
}

}  // namespace

// `space` is declared before components_ and so is initialized first, which lets the count be read
// from it after `made` has been moved from.
ColorSpace::ColorSpace(BXAtom family, CQELColorSpace made)
    : space(std::move(made)), family_(family), components_(space ? space->NumColorComponents() : 0) {
  require(space || family == atoms::Pattern, err::badColorSpace);
  if (space) SetContainer(space.get());
}

size_t ColorSpace::memorySize() const {
  if (!space || isWorkingSpace) return typicalSize;
  const size_t size = typicalSize + space->table.size();
  if (!space->profile) return size;
  /* An ICC profile counts twice, because the color engine keeps a parsed copy of it. For the other calibrated
   * spaces, it keeps a tone curve for each component. */
  constexpr size_t toneCurve = 10 << 10;
  // A calibrated RGB space that isn't ICCBased adds 3 * 10240 = 30720 bytes, while an ICCBased one
  // with a 3000-byte profile adds 6000.
  return size + (family_ == atoms::ICCBased ? 2 * space->profile->data().size() : components_ * toneCurve);
}

std::vector<qel::Interval> ColorSpace::DefaultDecode() const {
  std::vector<qel::Interval> ranges;
  for (int i = 0; i < components_; ++i) ranges.push_back(DefaultDecode(i));
  return ranges;
}

void ColorSpace::ReadColor(std::span<const float> operands, ColorComponents& color) const {
  // Checked before the first write, so a failure leaves `color` intact. On success, elements past
  // components_ keep their old values.
  require(operands.size() == static_cast<size_t>(components_), err::wrongColorOperandCount);
  for (int i = 0; i < components_; ++i) color[i] = clampTo(DefaultDecode(i), operands[i]);
}

void QELInitialColor(const qel::ColorSpace& space, ColorComponents& color) {
  const bool isTint = space.family == qel::ColorSpace::separation || space.family == qel::ColorSpace::deviceN;
  // Tints start at 1, full colorant, and other components at 0 or the nearest value in range: a
  // range of 10 to 100 gives 10.
  for (int i = 0; i < space.NumColorComponents(); ++i) color[i] = clampTo(space.GetRange(i), isTint ? 1 : 0);
  // CMYK without a profile starts as 0, 0, 0, 1, which is black; with a profile it stays at four
  // zeros.
  if (space.family == qel::ColorSpace::cmyk && !space.profile) color[3] = 1;
}

void ColorSpace::InitialColor(ColorComponents& color) const { QELInitialColor(*space, color); }

bool ColorSpace::allNear(const float* color, int count, float target) {
  return std::all_of(color, color + count, [&](float value) { return std::fabs(value - target) < 0.001f; });
}

Resource<ColorSpace> namedColorSpace(BXAtom name) {
  return Resource<ColorSpace>(KelNewName(nullptr, false, name));
}

Resource<ColorSpace> deviceColorSpace(int components) {
  require(components == 1 || components == 3 || components == 4, err::badColorSpace);
  return namedColorSpace(components == 1   ? atoms::DeviceGray
                         : components == 3 ? atoms::DeviceRGB
                                           : atoms::DeviceCMYK);
}

Resource<ColorSpace> ColorSpaceFromProfile(const CQELColorProfile& profile) {
  const CQELColorSpace space = MakeWorkingSpaceFromUMVProfile(profile);
  // An empty space has to be caught before its component count selects the alternate.
  if (!space) return {};
  const Resource<ColorSpace> made =
      makeResource<ICCBasedCS>(space, deviceColorSpace(space->NumColorComponents()));
  made->isWorkingSpace = true;
  return made;
}

WorkingCS::WorkingCS(const CQELColorSpace& working)
    : ICCBasedCS(working, deviceColorSpace(working->NumColorComponents())) {
  isWorkingSpace = true;
}

void WorkingCS::InitialColor(ColorComponents& color) const { std::fill_n(color.begin(), components(), 1.0f); }

// Each palette entry holds one byte per base component, which is mapped onto that component's
// range. Elements beyond the base's components stay 0.
ColorComponents IndexedCS::lookUp(float index) const {
  const uint8_t* bytes = space->entryAt(index);
  ColorComponents color = {};
  for (int i = 0; i < base->components(); ++i) color[i] = base->DefaultDecode(i).atByte(bytes[i]);
  return color;
}

bool SeparationCS::IsBlack(const float* color) const {
  // Only these two names are known to give black at full tint; another colorant would need its
  // tint transform, so the answer is false.
  const std::string_view colorant = space->colorants[0].text();
  return (colorant == "Black" || colorant == "All") && allNear(color, 1, 1);
}

bool SeparationCS::IsWhite(const float* color) const { return allNear(color, 1, 0); }

// Without an underlying space `color` is left unchanged. The inherited version would dereference
// the empty `space`.
void PatternCS::InitialColor(ColorComponents& color) const {
  if (underlying) underlying->InitialColor(color);
}

}  // namespace tovk
