/*
 * Sets up where a run draws and with which display options. The main constructor takes the matrix
 * from the port and the options from the preferences, while the copying one keeps another
 * context's options but starts with a fresh matrix and no limits on the area.
 */
#include "graphics/interpreter/drawing_context.h"

#include "document/preferences.h"
#include "frame/bindings/qel.h"
#include "graphics/error_codes.h"
#include "support/geometry/fixed.h"

namespace tovk {
namespace {

qel::Rect imageBounds(const CQELPort& port, const qel::Matrix& toDevice) {
  const CQELRasterPort raster = QELPortAs<qel::RasterPort>(port);
  const CQELImage image = raster ? raster->GetImage(0) : CQELImage();
  // Without a raster image there is no pixel limit, so deviceBounds becomes contentBox alone.
  if (!image) return unboundedRect;
  const qel::IntRect& pixels = image->parts.bounds;
  return unmapBounds({1.0 * pixels.x0, 1.0 * pixels.y0, 1.0 * pixels.x1, 1.0 * pixels.y1}, toDevice);
}

std::array<float, 3> componentsOf(const PDColorValueRec& color) {
  std::array<float, 3> rgb;
  for (size_t n = 0; n < rgb.size(); ++n) rgb[n] = static_cast<float>(BXFixedToDouble(color.components[n]));
  return rgb;
}

}  // namespace

DrawingContext::DrawingContext() : DrawingContext(QELNewNullPort()) {}

DrawingContext::DrawingContext(CQELPort target, std::optional<qel::Rect> bounds, double zoom)
    : port(std::move(target)), scale(zoom) {
  // Tests the member, since `target` has been moved from.
  require(static_cast<bool>(port), err::drawingFailed);
  if (const qel::DrawingState* state = port->drawingState()) matrix = state->matrix;
  contentBox = bounds.value_or(unboundedRect);
  // Needs both the matrix and contentBox, which are therefore set first.
  deviceBounds = contentBox & imageBounds(port, matrix);
  greekLevel = preferences().greekLevel;
  antialiasLevel = preferences().antialiasLevel;
  deviceDependentRendering = PDPrefGetDDR();
  dropsPageClips = PDPrefGetSecondDrawOption();
}

// Delegates to the copy constructor, then replaces everything that depends on the old port or its
// coordinates.
DrawingContext::DrawingContext(const DrawingContext& other, CQELPort target) : DrawingContext(other) {
  require(static_cast<bool>(target), err::drawingFailed);
  port = std::move(target);
  matrix = {};
  deviceBounds = unboundedRect;
  contentBox = unboundedRect;
}

ColorReplacement PDPrefGetDocColors() {
  bool allColors = false, lineArt = false;
  PDColorValueRec page = {}, foreground = {};
  if (!PDPrefGetReplaceColors(&allColors, &lineArt, &page, &foreground)) return {};
  return {true, allColors, lineArt, componentsOf(page), componentsOf(foreground)};
}

}  // namespace tovk
