#include "graphics/drawing/raster_bands.h"

#include "graphics/interpreter/bounds.h"
#include "graphics/interpreter/port_colors.h"

namespace tovk {
namespace {

/* The most pixels in a band. Running the content again for each band costs some time. */
constexpr int64_t plainBand = 1 << 25, groupBand = 1 << 23;
constexpr double roundingError = 0.01; /* in pixels; allows for the rounding of 16.16 matrices */

}  // namespace

void drawInBands(qel::RasterPort& port, const graphics::Rect& area, bool hasGroups, const DrawBand& draw) {
  const graphics::Matrix toDevice = port.state().matrix;
  const graphics::IntRect pixels =
      graphics::pixelsOf(outset(toDevice.map(area), -roundingError)) & port.state().clip.box;
  if (area.empty() || pixels.empty()) return;
  const bool isOblique = !toDevice.axisParallel() && !isUnbounded(area);
  const int64_t height = std::max<int64_t>((hasGroups ? groupBand : plainBand) / pixels.width(), 1);
  graphics::IntRect band = pixels;
  for (bool goesOn = true; goesOn && band.y0 < pixels.y1; band.y0 = band.y1) {
    band.y1 = static_cast<int>(std::min<int64_t>(band.y0 + height, pixels.y1));
    port.GSave();
    const auto finish = onExit([&] {
      port.GRestore();
      port.Flush();
    });
    /* Clipping to whole pixels lets separately drawn parts of a page join without a seam. */
    port.SetMatrix({});
    clipToRect(port, graphics::rectOf(band));
    port.SetMatrix(toDevice);
    if (isOblique) clipToRect(port, area);
    goesOn = draw(band, unmapBounds(graphics::rectOf(band), toDevice));
  }
}

}  // namespace tovk
