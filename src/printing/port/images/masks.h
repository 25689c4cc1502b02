/* Paints an image through a stencil mask: as a masked image at LanguageLevel 3, through a pattern at level
 * 2, or with a clipping path at level 1. */
#pragma once

#include "printing/port/images/image_data.h"

namespace tovk {

/* The mask of one image, which may be painted through more than once. */
class ImageMask {
 public:
  ImageMask(PDPSPrintPortImpl& port, const PlacedImage& mask);

  /* Paints `image` through the mask. `setSpace` must write the PostScript that sets the image's color
   * space. */
  void paint(const PSImageInfo& image, const std::function<void()>& setSpace) const;
  /* Paints the mask itself in the current color. */
  void paintStencil() const { writeImage(port_.job, stencil_); }

 private:
  void WriteImagePaintPattern(const PSImageInfo& image, const std::function<void()>& setSpace) const;

  PDPSPrintPortImpl& port_;
  const PlacedImage mask_;
  const PSImageInfo stencil_;
};

/* Draws a library-generated image that covers only part of its rectangle. `mask` has the bounds of that
 * image and one byte per pixel, 0 where nothing is painted. Modifies the pixels of both `picture` and
 * `mask`. */
void DrawImageClippedToMask(PDPSPrintPortImpl& port, const PlacedImage& picture,
                            const graphics::ImageRef& mask);

/* Whether DrawImageClippedToMask sends an image in `space` as one overprinting image per colorant. That is
 * needed for in-RIP separation at LanguageLevel 2, which has no DeviceN. */
bool goesInkByInk(const PDPSPrintPortImpl& port, const graphics::ColorSpace& space);

/* Allocates an image with 8 bits per component. Raises err::outOfMemory. */
graphics::ImageRef blankImage(const graphics::ColorSpaceRef& space, const graphics::IntRect& bounds);

}  // namespace tovk
