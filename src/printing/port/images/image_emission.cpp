/* Chooses how an image is written, and in which color space. */
#include "printing/port/images/image_emission.h"

#include <algorithm>

#include "printing/error_codes.h"
#include "printing/port/color/color_setting.h"
#include "printing/port/color/color_spaces.h"
#include "printing/port/images/plate_images.h"

namespace tovk {
namespace {

using graphics::ColorSpaceRef;
using Space = graphics::ColorSpace;

bool isPlainGray(const graphics::Image& image) {
  return image.parts.space->family == Space::gray &&
         decodeOf(image) == std::vector<graphics::Interval>{{0, 1}};
}

/* Chooses the color space in which the image is sent. If the result's `convert` is false, the samples are
 * sent unchanged. Otherwise they are converted to `convSpace`, 8 bits per component. */
OutputColorSpace outputSpaceOf(PDPSPrintPortImpl& port, const graphics::Image& image) {
  const int level = port.out.level();
  ColorSpaceRef space = image.parts.space;
  const ColorSpaceRef base = withoutIndexes(space);
  if (level == 1 && !base->isProcess()) return {true, deviceSpaceBehind(*base), deviceSpaceBehind(*base)};
  if (level == 1 || HasNoneColorant(*base) || (level == 2 && !base->isProcess())) space = base;
  /* A default space hardly changes the black and white of a scan. On a flattened page, it would turn the scan
   * into a much larger color image. */
  const bool isScan = port.flattening && space->family == Space::gray && image.bitsPerComponent() == 1;
  const OutputColorSpace output =
      ChooseOutputColorSpace(port, isScan ? space : withDefaultProfile(port, space));
  if (output.convert) return output;
  /* The procsets can drop None components only from 8-bit samples. Ghostscript misreads smaller samples in
   * Lab, and those of several components with a Decode array. */
  const bool suitsSmallSamples = !HasNoneColorant(*space) && space->family != Space::lab &&
                                 (image.components() == 1 || image.parts.decode.empty());
  const bool needsBytes =
      level == 1 ? !isPlainGray(image) : !suitsSmallSamples && image.bitsPerComponent() != 8;
  return {space != image.parts.space || space->HasAlpha() || needsBytes, output.writeSpace, space};
}

bool printerTakesColorKey(PDPSPrintPortImpl& port, const graphics::Image& image) {
  if (port.out.level() < 3 || port.job.plates.onHost()) return false;
  if (port.job.params.generatedMasks && port.conversionSpace()->profile) return false;
  const int highest = (1 << image.bitsPerComponent()) - 1;
  const auto& key = image.parts.colorKey;
  return !outputSpaceOf(port, image).convert && !HasNoneColorant(*image.parts.space) &&
         std::all_of(key.begin(), key.end(),
                     [&](auto range) { return range.first <= range.second && range.second <= highest; });
}

void EmitXPProxyImage(PDPSPrintPortImpl& port, const PlacedImage& placed) {
  PSOutput& out = port.out;
  /* Forget the current color: the PostScript procedure called below sets a color space. */
  port.written().color = {};
  const SampleGrid grid = gridOf(placed);
  const graphics::Matrix m = grid.toUser.inverse().value_or(graphics::Matrix{});
  out.print("%d %d %F %F %F %F %F %F  ZKTXPHintsProxyImage\n", grid.width, grid.height, m.a, m.b, m.c, m.d,
            m.e, m.f);
}

/* Writes an image that is not a stencil, through `mask` unless that is null. */
void EmitQELImage(PDPSPrintPortImpl& port, const PlacedImage& placed, const ImageMask* mask) {
  const graphics::Image& source = *placed.image;
  if (source.parts.space->marksNothing()) return;
  if (port.job.plates.onHost()) return EmitSeparatedImage(port, placed, mask);
  if (port.job.params.separationsEPS && !mask && !port.out.inBody()) {
    if (EmitSeparationImage(port, placed)) return;
    require(!port.job.params.refuseUnseparableImages, err::imageWillNotSeparate);
  }
  const OutputColorSpace output = outputSpaceOf(port, source);
  PSImageInfo image =
      output.convert ? convertedImage(port, placed, output.convSpace) : unchangedImage(port, placed);
  if (HasNoneColorant(*output.writeSpace)) image.spaceWithNones = output.writeSpace;
  auto setSpace = [&] { SetColorSpaceForImage(port, output.writeSpace); };
  if (mask) return mask->paint(image, setSpace);
  image.colorKey = source.parts.colorKey;
  setSpace();
  writeImage(port.job, image);
}

}  // namespace

void EmitImage(PDPSPrintPortImpl& port, const PlacedImage& placed) {
  if (port.trappingProxy) return EmitXPProxyImage(port, placed);
  if (placed.flags & graphics::Port::imageIsStencil) {
    const PSImageInfo stencil = stencilImage(port, placed);
    return port.markPlates([&] { writeImage(port.job, stencil); });
  }
  if (placed.image->parts.colorKey.empty() || printerTakesColorKey(port, *placed.image))
    return EmitQELImage(port, placed, nullptr);
  if (const auto stencil = ColorTransGenMaskReader(port, placed)) EmitMaskedImage(port, placed, *stencil);
}

void EmitMaskedImage(PDPSPrintPortImpl& port, const PlacedImage& placed, const PlacedImage& mask) {
  if (port.trappingProxy) return EmitXPProxyImage(port, placed);
  const ImageMask stencil(port, mask);
  EmitQELImage(port, placed, &stencil);
}

}  // namespace tovk
