/* Emulates shadings, mainly function-based ones and meshes, by rasterizing them on the host and sending
 * images. */
#include <algorithm>

#include "platform/graphics/limits.h"
#include "printing/port/color/color_spaces.h"
#include "printing/port/color/device_space.h"
#include "printing/port/images/masks.h"
#include "printing/port/shadings/emulation.h"

namespace tovk {
namespace {

using graphics::ColorSpaceRef;
using graphics::Matrix;
using graphics::Rect;
using graphics::Shading;
using Space = graphics::ColorSpace;

/* The pixels into which a shading is drawn. */
struct Raster {
  // Leads from user space to pixels, with the raster's corner at (0, 0); paintInBands inverts it
  // to place the image.
  Matrix fromUser;
  int width, height;
  uint32_t imageFlags = 0;
};

// While flattening, the flattener's resolution replaces that of the job. A value of 144 gives 2
// pixels per point.
double pixelsPerPoint(const PDPSPrintPortImpl& port) {
  constexpr double pointsPerInch = 72;
  const PrintJob& job = port.job;
  return (port.flattening ? double{job.flattener.gradientResolution} : job.params.gradientResolution) /
         pointsPerInch;
}

/* Returns the space to rasterize in: the shading's own if the printer or the plates can use its colorants,
 * otherwise a device space. */
ColorSpaceRef PSOutputColorSpace(PDPSPrintPortImpl& port, const ColorSpaceRef& space) {
  // The first comparison relies on the order of the family values, so a new family placed before
  // cmyk would be kept too.
  const bool keeps =
      space->family <= Space::cmyk || space->family == Space::separation ||
      (space->family == Space::deviceN && (port.job.plates.onHost() || goesInkByInk(port, *space)));
  const ColorSpaceRef own = keeps ? space : deviceSpaceBehind(*space),
                      byDefault = withDefaultProfile(port, own);
  /* At LanguageLevel 1, for example, the values are sent without a profile. */
  const OutputColorSpace output = ChooseOutputColorSpace(port, byDefault);
  // The default profile matters only if the colors are converted here or the space that is sent
  // carries a profile; in other cases the plain space is returned.
  const Space* sent = processSpaceBehind(*output.writeSpace);
  return output.convert || (sent && sent->profile) ? byDefault : own;
}

// Drawing in bands bounds the memory for colors and mask, however large the raster is. Pixels that
// the shader leaves out of the mask keep what was painted before, such as the background from
// paintBackground.
void paintInBands(PDPSPrintPortImpl& port, const Shading& shading, const Raster& raster) {
  constexpr int bandBytes = 8 << 20;
  const std::optional<Matrix> toUser = raster.fromUser.inverse();
  // Stops before the division by the width below, and when the image could not be mapped back to
  // user space.
  if (raster.width <= 0 || !toUser) return;
  const ColorSpaceRef space = PSOutputColorSpace(port, shading.space);
  graphics::ShaderTarget target{.inks = {space, {}},
                                .matrix = *shading.parts.matrix.inverse() * raster.fromUser,
                                .options = port.colorOptions(),
                                .smoothEdges = false,
                                .background = false};
  // The added 1 is the mask's byte per pixel. One gray component and a width of 1024 give 8388608
  // / 2 / 1024 = 4096 rows; a very wide raster still gets one row per band.
  const int rows = std::max(bandBytes / (space->NumComponents() + 1) / raster.width, 1);
  for (int top = 0; top < raster.height; top += rows) {
    target.area = {0, top, raster.width, std::min(top + rows, raster.height)};
    const std::unique_ptr<graphics::Shader> shader = shading.shader(target);
    if (!shader) continue;
    const graphics::ImageRef colors = blankImage(space, target.area);
    const graphics::ImageRef mask = blankImage(newDeviceSpace(Space::gray), target.area);
    for (int y = top; y < target.area.y1; ++y) shader->row(0, y, raster.width, colors->row(y), mask->row(y));
    // `toUser` is the same for each band, because the bounds of the images already hold the band's
    // offset.
    DrawImageClippedToMask(port, {colors, *toUser, raster.imageFlags}, mask);
    // Errors and cancelling are looked at after each band, so a long picture can stop between two
    // of them.
    port.raisePendingError();
    port.checkCancel();
  }
}

/* Paints the visible part of the domain as one interpolated image. */
void WriteFunctionShadingImage(PDPSPrintPortImpl& port, const graphics::FunctionShading& shading,
                               const Rect& area) {
  constexpr int mostSamples = 256;
  const std::optional<Matrix> toDomain = shading.fromDomain.inverse();
  // A matrix without an inverse yields an empty part, so nothing is painted. Otherwise only the
  // visible piece of the domain is sampled.
  const Rect part = toDomain ? toDomain->map(area) & shading.domain.normalized() : Rect{};
  if (part.empty()) return;
  const Matrix toPage = shading.fromDomain * port.state().matrix;
  // At least one sample avoids an empty image, and the upper limit relies on interpolation to fill
  // in between samples.
  auto samplesAlong = [&](double points) {
    return std::clamp(saturate<int>(std::ceil(points * pixelsPerPoint(port))), 1, mostSamples);
  };
  // The length of (a, b) is how far one unit of the domain's x reaches on the page. With a = 3, b
  // = 4, a part 1 wide and 2 pixels per point, that makes 10 samples.
  const int width = samplesAlong(part.width() * std::hypot(toPage.a, toPage.b));
  const int height = samplesAlong(part.height() * std::hypot(toPage.c, toPage.d));
  const double x = width / part.width(), y = height / part.height();
  // The pixel grid follows the domain's axes and not the page's, so a rotated or skewed shading
  // needs no more samples. The matrix takes part.x0 to 0 and the opposite side to `width`.
  paintInBands(port, shading,
               {*toDomain * Matrix{x, 0, 0, y, -part.x0 * x, -part.y0 * y}, width, height,
                graphics::Port::imageInterpolated});
}

/* Returns the area that a mesh can cover, in the shading's space; `unboundedRect` for other shadings. */
Rect ShadingBounds(const Shading& shading) {
  const auto* mesh = dynamic_cast<const graphics::MeshShading*>(&shading);
  if (!mesh) return unboundedRect;
  const graphics::MeshSource& source = mesh->source;
  // A coordinate range may run backward, such as 100 to 0, and would otherwise give an empty
  // intersection in paintUpright.
  return Rect{source.x.low, source.y.low, source.x.high, source.y.high}.normalized();
}

/* Paints `area` as an image whose pixels are aligned with the page. */
void paintUpright(PDPSPrintPortImpl& port, const Shading& shading, const Rect& area) {
  const Rect part = area & ShadingBounds(shading);
  if (part.empty()) return;
  const Rect onPage = port.state().matrix.map(part);
  // The smallest scale wins: the wanted resolution, the one that holds the pixel count to about
  // `flattenedPixels`, or the one that holds the longer side to `flattenedSide`.
  const double scale =
      std::min({pixelsPerPoint(port),
                std::sqrt(graphics::limits::flattenedPixels / (onPage.width() * onPage.height())),
                graphics::limits::flattenedSide / std::max(onPage.width(), onPage.height())});
  paintInBands(
      port, shading,
      {port.state().matrix * Matrix{scale, 0, 0, scale, -onPage.x0 * scale, -onPage.y0 * scale},
       saturate<int>(std::ceil(onPage.width() * scale)), saturate<int>(std::ceil(onPage.height() * scale))});
}

// Fills all of `area`, not just the part the shading covers, and leaves the port's color set to
// the background.
void paintBackground(PDPSPrintPortImpl& port, const Shading& shading, const Rect& area) {
  port.SetColorServer(QELNewConstantServer(shading.space, shading.parts.background), {}, false);
  port.RectFill(area);
}

}  // namespace

void paintAsPicture(PDPSPrintPortImpl& port, const Shading& shading, ShadingUse use, const Rect& area) {
  // Has to come first, since the picture is drawn over it and the shaders are told to leave the
  // background out.
  if (use == ShadingUse::pattern && !shading.parts.background.empty()) paintBackground(port, shading, area);
  if (shading.type == graphics::Paint::functionShading)
    WriteFunctionShadingImage(port, static_cast<const graphics::FunctionShading&>(shading), area);
  else
    paintUpright(port, shading, area);
}

}  // namespace tovk
