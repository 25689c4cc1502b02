/* The marks of a recorded page, sorted for a target that knows no transparency.
 *
 * Opaque marks can go to the target as they are. Everything else has to be drawn into pictures, together with
 * what lies under it there. So the page is made in three layers: opaque marks that something else covers, the
 * pictures, and on top the opaque marks that only others like them cover. */
#pragma once

#include "platform/graphics/ports/display_list.h"

namespace tovk::graphics {

struct PageLayers {
  TAVRef<DisplayListPort> below, above;
  TAVRef<DisplayListPort> pictured; /* all that pictures show: the page without `above` */
  std::vector<IntRect> pictures;    /* the pixels that they cover, no two the same */

  /* The marks of `pictured` that touch the box. */
  TAVRef<DisplayListPort> picturedIn(const IntRect& box) const;

  const DisplayListPort* page = nullptr; /* none: nothing was sorted, and all is pictured */
  std::vector<IntRect> boxes;            /* of all marks of the page, in their order */
  std::vector<bool> isAbove;
};

/* `area` and all boxes are in pixels, `scale` of them to the page's unit. Single colors of the first and the
 * last layer become colors of `space`, except those of inks in `spots`. */
PageLayers sortMarks(const DisplayListPort& page, const IntRect& area, double scale,
                     const ColorSpaceRef& space, const std::vector<ColorSpaceRef>& spots);

}  // namespace tovk::graphics
