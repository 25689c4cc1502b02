/* Converts between the colors of page content and those of the graphics layer (QEL). */
#include "content/doc_data.h"
#include "content/elements/color/color_space.h"
#include "graphics/color/color_space.h"
#include "graphics/conversion/color_space_to_object.h"
#include "graphics/conversion/shading_to_object.h"
#include "graphics/images/jpx_image.h"
#include "platform/graphics/convert.h"
#include "tovk/pde/forms.h"

using namespace tovk;

namespace {

CQELColorSpace KelCSToQELColorSpace(KelObj space) { return Resource<ColorSpace>(space)->space; }

/* Returns the color's sRGB components. DeviceGray and DeviceRGB values are taken as sRGB unchanged;
 * DeviceCMYK uses the profile of the CMYK working space. */
std::vector<float> toSRGB(const PDEColorSpec& color) {
  const Resource<ColorSpace> space(color.space->kelObj());
  std::vector<float> operands;
  for (BXFixed component : componentsOf(color)) operands.push_back(BXFixedToFloat(component));
  ColorComponents clamped;
  space->ReadColor(operands, clamped);
  // Copies back only as many values as the color has components, so `operands` keeps its length
  // for the conversion below.
  std::copy_n(clamped.begin(), operands.size(), operands.begin());
  // Gray is repeated for the three channels: 0.4 becomes 0.4, 0.4, 0.4.
  if (space->Family() == atoms::DeviceGray) return std::vector<float>(3, operands[0]);
  if (space->Family() == atoms::DeviceRGB) return operands;
  constexpr int inks = 4;
  const qel::ColorOptions options = {.cmyk = workingColorSpace(inks)->space->profile,
                                     .destination = color::Profile::sRgb()};
  return qel::ConvertOneColor(space->space, namedColorSpace(atoms::DeviceRGB)->space, operands, options);
}

}  // namespace

// Does nothing if an output pointer is null. The outputs get a fallback before the conversion:
// half intensity for a pattern, which has no single color, and black for other spaces, which
// remains if the color space turns out to be damaged.
void PDEColorSpecTosRGBValues(PDEColorSpec color, BXFixed* red, BXFixed* green, BXFixed* blue) {
  edge([&] {
    if (!red || !green || !blue) return;
    const bool isPattern = checked(color.space).family == atoms::Pattern;
    *red = *green = *blue = isPattern ? fixedOne / 2 : 0;
    if (isPattern) return;
    // Checked outside `unlessDamaged`, so that a bad handle raises an error and does not pass as
    // black.
    checkedOrNull(color.value.deviceNColors);
    unlessDamaged([&] {
      const std::vector<float> rgb = toSRGB(color);
      *red = BXFloatToFixed(rgb.at(0));
      *green = BXFloatToFixed(rgb.at(1));
      *blue = BXFloatToFixed(rgb.at(2));
    });
  });
}

// The caller names no document, so the new color space object is made in the scratch document. The
// caller owns the returned reference.
PDEColorSpace PDEColorSpaceCreateFromQELColorSpace(void* space) {
  return edge([&] {
    return colorSpaceOf(QELColorSpaceToKelObj(PDEGetScratchKelDoc(), static_cast<qel::ColorSpace*>(space)))
        .detach();
  });
}

void* PDEColorSpaceGetQELColorSpace(PDEColorSpace space) {
  return edge([&] {
    const CQELColorSpace converted = KelCSToQELColorSpace(checked(space).kelObj());
    // `converted` drops its own reference on return; this extra one passes to the caller, who must
    // release it.
    if (converted) converted->AddRef();
    return const_cast<void*>(static_cast<const void*>(converted.get()));
  });
}

PDEShading PDEShadingCreateFromQELShade(void* shade, KelDoc doc, const BXFixedMatrix* matrix) {
  return edge([&] {
    // Unlike the color space function above, this needs a document from the caller, in which the
    // shading object is made.
    require(shade && doc);
    const KelObj shading = QELShadeToKelShading(doc, static_cast<qel::Paint*>(shade));
    return PDEShadingCreateFromKelObj(&shading, matrix);
  });
}
