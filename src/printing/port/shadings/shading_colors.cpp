/*
 * Plans once how a shading's colors become the numbers sent to the printer, then applies that plan
 * to each color. A constructor settles the optional converter, the list of component indexes, the
 * ranges parallel to it and the inversion flag, and also marks the used plates in the job.
 * Afterwards the object is only read: function samples and directly written colors both pass
 * through `map`, so they agree.
 */
#include "printing/port/shadings/shading_colors.h"

#include "printing/port/color/color_spaces.h"
#include "printing/port/color/device_space.h"

namespace tovk {

using graphics::ColorSpaceRef;
using Space = graphics::ColorSpace;

ShadingColors::ShadingColors(PDPSPrintPortImpl& port, const ColorSpaceRef& space, bool withNones) {
  OutputColorSpace output = ChooseOutputColorSpace(port, withDefaultProfile(port, space));
  // Indexed values are not written for a shading; its colors are converted to the device space
  // behind the palette instead.
  if (output.writeSpace->family == Space::indexed)
    output = {true, deviceSpaceBehind(*space), deviceSpaceBehind(*space)};
  writeSpace_ = output.writeSpace;
  if (output.convert) converter_.emplace(space, graphics::Inks{output.convSpace, {}}, port.colorOptions());
  for (int c = 0; c < writeSpace_->NumColorComponents(); ++c) {
    // `components_` keeps the original index, so if the second of three colorants is None and is
    // dropped, it becomes {0, 2}.
    if (!withNones && isNoneColorant(writeSpace_->colorants[static_cast<size_t>(c)])) continue;
    components_.push_back(c);
    ranges_.push_back(writeSpace_->GetRange(c));
  }
  unchanged_ = !output.convert && withNones;
  port.job.colors.MarkPlatesUsedByColorSpace(*writeSpace_);
}

ShadingColors::ShadingColors(PDPSPrintPortImpl& port, const ColorSpaceRef& space, const PrintPlateRec& plate)
    : writeSpace_(newDeviceSpace(Space::gray)), ranges_(1) {
  const bool converts = NeedsPlateConversion(port, *space);
  const ColorSpaceRef inks = converts ? port.conversionSpace() : space;
  if (converts) converter_.emplace(space, graphics::Inks{inks, {}}, port.colorOptions());
  components_ = {PlateColorantIndex(plate, *inks)};
  // Ink amounts run opposite to gray: 0.3 of an ink becomes gray 0.7.
  inverts_ = inks->family != Space::gray;
  port.job.colors.MarkPlatesUsedByColorSpace(*inks);
}

void ShadingColors::map(const float* color, float* out) const {
  float converted[2 * graphics::mostComponents];
  if (converter_) converter_->exact(color, converted);
  for (size_t i = 0; i < components_.size(); ++i) {
    const int c = components_[i];
    const graphics::Interval range = ranges_[i];
    // The test for -1 comes first, so a missing ink is never used as an index; it ends as 1, which
    // is white. A converted 0.5 in a range of 0 to 100 becomes 50.
    const float value = c < 0        ? 0
                        : converter_ ? range.low + converted[c] * (range.high - range.low)
                                     : color[c];
    out[i] = c < 0 || inverts_ ? 1 - value : value;
  }
}

void ShadingColors::SampleShadingFunction(const graphics::FunctionList& functions, const float* place,
                                          float* out) const {
  float color[graphics::mostComponents] = {};
  graphics::applyAll(functions, place, color);
  map(color, out);
}

void ShadingColors::write(PSOutput& out, const float* color) const {
  float mapped[graphics::mostComponents];
  map(color, mapped);
  // Both constructors give `ranges_` as many entries as `components_`, so each value printed was
  // set by `map`.
  for (size_t i = 0; i < ranges_.size(); ++i) out.print("%F ", mapped[i]);
}

}  // namespace tovk
