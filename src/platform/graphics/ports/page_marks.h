/* The marks of a recorded page, sorted for a target that knows no transparency.
 *
 * Opaque marks can go to the target as they are. Everything else has to be drawn into pictures, together with
 * what lies under it there. So the page is made in three layers: opaque marks that something else covers, the
 * pictures, and on top the opaque marks that only others like them cover.
 *
 * A group (BeginGroup) reaches the target when all its marks lie in one opaque layer. */
#pragma once

#include "platform/graphics/ports/flat_settings.h"

namespace tovk::graphics {

enum class Layer : uint8_t { below, picture, above };

struct PageLayers {
  TAVRef<DisplayListPort> below, above;
  TAVRef<DisplayListPort> pictured; /* all that pictures show: the page without `above` */
  std::vector<IntRect> pictures;    /* the pixels that they cover, no two the same */

  /* The marks of `pictured` that touch the box. */
  TAVRef<DisplayListPort> picturedIn(const IntRect& box) const;
  /* Boxes within `box`, which may overlap, around the marks that only a picture shows. */
  std::vector<IntRect> outlineOf(const IntRect& box) const;

  struct SortedMark {
    IntRect box;
    Layer layer;
  };
  const DisplayListPort* page = nullptr;
  std::vector<SortedMark> marks; /* all of the page, in their order */
};

struct SortOptions {
  IntRect area; /* in pixels, as all boxes are */
  double scale; /* pixels per unit of the page */
  /* Single colors of the opaque layers become colors of `space`, except those of inks in `spots`. */
  const ColorSpaceRef& space;
  const std::vector<ColorSpaceRef>& spots;
  const FlatSettings& settings;
};
PageLayers sortMarks(const DisplayListPort& page, const SortOptions& options);

}  // namespace tovk::graphics
