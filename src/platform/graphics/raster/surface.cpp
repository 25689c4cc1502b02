/*
 * Allocates the planes of a surface, which keeps their memory in memory_ while each Plane holds a
 * bare pointer into it, and fills a group's surface with the pixels and opacity beneath it.
 */
#include "platform/graphics/raster/surface.h"

#include <cstring>

#include "platform/graphics/limits.h"
#include "support/errors.h"

namespace tovk::graphics {

Plane Surface::newPlane(int components) {
  const int64_t rowBytes = static_cast<int64_t>(bounds.width()) * components;
  // Dividing the limit by the height avoids an overflow of the full product, and testing for empty
  // bounds first avoids a division by zero.
  require(bounds.empty() || rowBytes <= limits::imageBytes / bounds.height(), err::tooComplex);
  /* calloc gets large blocks from the system, which zeroes their pages lazily. */
  const size_t size = bounds.empty() ? 1 : static_cast<size_t>(rowBytes) * bounds.height();
  memory_.emplace_back(static_cast<uint8_t*>(std::calloc(size, 1)));
  require(memory_.back() != nullptr, err::outOfMemory);
  return {memory_.back().get(), static_cast<ptrdiff_t>(rowBytes), components};
}

Surface newSurface(const IntRect& bounds, const Inks& inks, bool withShape) {
  Surface surface;
  surface.bounds = bounds;
  surface.inks = inks;
  surface.colors.push_back(surface.newPlane(inks.space->NumColorComponents()));
  for (size_t i = 0; i < inks.spots.size(); ++i) surface.colors.push_back(surface.newPlane(1));
  surface.alpha = surface.newPlane(1);
  if (withShape) surface.shape = surface.newPlane(1);
  return surface;
}

// Needs `under` to cover the group's bounds and to have matching planes, since the group's box and
// component counts decide what is read.
void copyBackdrop(const Surface& under, Surface& group) {
  const IntRect& box = group.bounds;
  for (int y = box.y0; y < box.y1; ++y) {
    for (size_t p = 0; p < group.colors.size(); ++p)
      std::memcpy(group.at(group.colors[p], box.x0, y), under.at(under.colors[p], box.x0, y),
                  static_cast<size_t>(box.width()) * group.colors[p].components);
    uint8_t* alpha = group.at(group.alpha, box.x0, y);
    if (under.alpha)
      std::memcpy(alpha, under.at(under.alpha, box.x0, y), box.width());
    else
      std::memset(alpha, 255, box.width());
  }
  // Starts at zero, because the copied backdrop is not the group's own paint.
  group.ownAlpha = group.newPlane(1);
  group.backdrop = &under;
}

}  // namespace tovk::graphics
