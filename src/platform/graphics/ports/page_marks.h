/* Sorts the marks (painting operations) of a recorded page for a target without transparency.
 *
 * Opaque marks can go to the target unchanged. Everything else is rasterized into images ("pictures"),
 * together with the marks beneath it. The page is therefore output in three layers. First come the opaque
 * marks that lie below rasterized content, then the pictures. Last come the opaque marks that nothing of
 * the first two layers covers.
 *
 * A marked-content group (BeginGroup) reaches the target when all its marks lie in one opaque layer. */
#pragma once

#include "platform/graphics/ports/flat_settings.h"

namespace tovk::graphics {

enum class Layer : uint8_t { below, picture, above };

struct PageLayers {
  TAVRef<DisplayListPort> below, above;
  TAVRef<DisplayListPort> pictured; /* what the pictures show: the page without `above` */
  std::vector<IntRect> pictures;    /* the pictures' pixel areas, which do not overlap */

  /* The marks of `pictured` that touch the box. */
  TAVRef<DisplayListPort> picturedIn(const IntRect& box) const;
  /* Returns the boxes of the marks in Layer::picture, clipped to `box`; they may overlap. If there are too
   * many, returns only `box`. */
  std::vector<IntRect> outlineOf(const IntRect& box) const;

  struct SortedMark {
    IntRect box;
    Layer layer;
  };
  const DisplayListPort* page = nullptr;
  std::vector<SortedMark> marks; /* all marks of the page, in painting order */
};

struct SortOptions {
  IntRect area; /* the page area; in pixels, like all boxes here */
  double scale; /* pixels per unit of the page */
  /* Constant colors in the opaque layers are converted to `space`, except those that use an ink in
   * `spots`. */
  const ColorSpaceRef& space;
  const std::vector<ColorSpaceRef>& spots;
  const FlatSettings& settings;
};
PageLayers sortMarks(const DisplayListPort& page, const SortOptions& options);

}  // namespace tovk::graphics
