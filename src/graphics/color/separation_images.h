/* The bitmap that a page is composited in: one image for the process colors, one for each spot ink, and a
 * gray image for the opacity. For a separation preview, a plate can be hidden, or "folded": its ink gets
 * no image of its own and is converted to process colors. */
#pragma once

#include <span>

#include "frame/bindings/qel.h"

namespace tovk {

struct PlateDescriptor {
  enum State : uint8_t { shown = 0, hidden = 1, folded = 2 };
  BXAtom name;
  bool present; /* counts as a plate of the page even if no spot color has this name */
  State state;
};

struct SeparationImages {
  CQELImageList images; /* zero-filled; the list is empty for empty bounds, or when there is no memory */
  CQELImage mask;
  int32_t singlePlate = -1; /* the index of the visible plate if there is exactly one, else -1 */
};

/* Makes the images of a separation preview, of the size `bounds` in device pixels. `spots` are the Separation
 * spaces of the page, and `plates` says which inks are shown. */
SeparationImages IPMakeSeparationImages(const qel::IntRect& bounds, std::span<const CQELColorSpace> spots,
                                        const CQELColorSpace& process,
                                        std::span<const PlateDescriptor> plates);

/* As IPMakeSeparationImages, with every ink visible. */
SeparationImages IPNewCompositeBitmap(const qel::IntRect& bounds, std::span<const CQELColorSpace> spots,
                                      const CQELColorSpace& process);

}  // namespace tovk
