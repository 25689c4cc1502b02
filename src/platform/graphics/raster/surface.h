/* A surface is the pixel buffer that is painted on. Each pixel has one or more inks (color channels), and
 * optionally an opacity.
 *
 * Colors are not premultiplied. The process colors are interleaved in the first plane; every spot ink has
 * a plane of its own. Planes need not own their memory: a caller's bitmap is painted in place. */
#pragma once

#include <cstdlib>
#include <memory>

#include "platform/graphics/color_space.h"
#include "platform/graphics/geometry.h"

namespace tovk::graphics {

/* The colorants of a surface. */
struct Inks {
  ColorSpaceRef space;               /* the space of the process colors */
  std::vector<CTAVStringAtom> spots; /* the names of the spot inks */
  int count() const { return space->NumColorComponents() + static_cast<int>(spots.size()); }
  friend bool operator==(const Inks&, const Inks&) = default;
};

struct Plane {
  uint8_t* data = nullptr; /* address of the top left pixel of the surface's bounds */
  ptrdiff_t rowBytes = 0;
  int components = 1;

  explicit operator bool() const { return data != nullptr; }
};

struct Surface {
  IntRect bounds;
  Inks inks;
  std::vector<Plane> colors; /* the process plane, then one for each spot ink */
  Plane alpha;               /* absent when the surface is opaque */

  /* The next four members serve transparency groups. A non-isolated group starts from a copy of
   * `backdrop`, and tracks its own opacity in `ownAlpha`. A group inside a knockout group also tracks its
   * `shape`. */
  const Surface* backdrop = nullptr;
  bool knockout = false;
  Plane ownAlpha; /* the group's opacity without the backdrop; if absent, same as `alpha` */
  Plane shape;
  IntRect painted; /* bounding box of all pixels painted so far */

  Surface() = default;
  Surface(Surface&&) = default;
  Surface& operator=(Surface&&) = default;

  /* Whether larger values in a plane are darker. */
  bool subtractive(size_t plane) const {
    const ColorSpace::Family family = inks.space->family;
    return plane > 0 || family == ColorSpace::cmyk || family == ColorSpace::separation ||
           family == ColorSpace::deviceN;
  }
  uint8_t* at(const Plane& plane, int x, int y) const {
    return plane.data + (y - bounds.y0) * plane.rowBytes +
           static_cast<ptrdiff_t>(x - bounds.x0) * plane.components;
  }

  /* Allocates a zeroed plane that the surface owns. */
  Plane newPlane(int components);

 private:
  struct Free {
    void operator()(uint8_t* memory) const { std::free(memory); }
  };
  std::vector<std::unique_ptr<uint8_t, Free>> memory_;
};

/* Allocates a transparent surface, with a plane for the shape on request. */
Surface newSurface(const IntRect& bounds, const Inks& inks, bool withShape);

/* Initializes a new group's surface with the pixels beneath it. */
void copyBackdrop(const Surface& under, Surface& group);

}  // namespace tovk::graphics
