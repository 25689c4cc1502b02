/* What is painted on: pixels of one or more inks, and where they can be transparent their opacity.
 *
 * Colors are plain, not multiplied by the opacity. The process colors lie interleaved in the first plane;
 * every spot ink has a plane of its own. All planes may be memory of somebody else: a caller's bitmap is
 * painted in place.
 */
#pragma once

#include <cstdlib>
#include <memory>

#include "platform/graphics/color_space.h"
#include "platform/graphics/geometry.h"

namespace tovk::graphics {

/* What the numbers of a pixel stand for. */
struct Inks {
  ColorSpaceRef space;               /* of the process colors */
  std::vector<CTAVStringAtom> spots; /* the names of the further inks */
  int count() const { return space->colorComponents() + static_cast<int>(spots.size()); }
  friend bool operator==(const Inks&, const Inks&) = default;
};

struct Plane {
  uint8_t* data = nullptr; /* of the first pixel of the bounds */
  ptrdiff_t rowBytes = 0;
  int components = 1;

  explicit operator bool() const { return data != nullptr; }
};

struct Surface {
  IntRect bounds;
  Inks inks;
  std::vector<Plane> colors; /* the process plane, then one for each spot ink */
  Plane alpha;               /* none: opaque */

  /* Groups keep more. A group that is not isolated starts from a copy of what lies under it, its backdrop,
   * and counts its own opacity apart. One inside a knockout group must tell where it painted, however thinly.
   */
  const Surface* backdrop = nullptr;
  bool knockout = false;
  Plane ownAlpha; /* without the backdrop's; none: `alpha` is its own */
  Plane shape;
  IntRect painted; /* a box around everything that marks touched */

  Surface() = default;
  Surface(Surface&&) = default;
  Surface& operator=(Surface&&) = default;

  /* Whether numbers of a plane grow with darkness. */
  bool subtractive(size_t plane) const {
    const ColorSpace::Family family = inks.space->family;
    return plane > 0 || family == ColorSpace::cmyk || family == ColorSpace::separation ||
           family == ColorSpace::deviceN;
  }
  uint8_t* at(const Plane& plane, int x, int y) const {
    return plane.data + (y - bounds.y0) * plane.rowBytes +
           static_cast<ptrdiff_t>(x - bounds.x0) * plane.components;
  }

  /* A plane in memory of the surface's own, all 0. */
  Plane newPlane(int components);

 private:
  struct Free {
    void operator()(uint8_t* memory) const { std::free(memory); }
  };
  std::vector<std::unique_ptr<uint8_t, Free>> memory_;
};

/* A transparent surface of its own memory, with a plane for the shape when asked. */
Surface newSurface(const IntRect& bounds, const Inks& inks, bool withShape);

/* Makes a new group's surface start from what lies under it. */
void copyBackdrop(const Surface& under, Surface& group);

}  // namespace tovk::graphics
