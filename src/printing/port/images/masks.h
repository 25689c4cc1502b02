/* An image through a stencil, by the best way that the LanguageLevel has. */
#pragma once

#include "printing/port/images/image_data.h"

namespace tovk {

/* The mask of one image, which may be painted through more than once. */
class ImageMask {
 public:
  ImageMask(PDPSPrintPortImpl& port, const PlacedImage& mask);

  /* `setSpace` writes what makes the image's color space the current one. */
  void paint(const ImageData& image, const std::function<void()>& setSpace) const;
  /* In the current color. */
  void paintStencil() const { writeImage(port_.job, stencil_); }

 private:
  void WriteImagePaintPattern(const ImageData& image, const std::function<void()>& setSpace) const;

  PDPSPrintPortImpl& port_;
  const PlacedImage mask_;
  const ImageData stencil_;
};

/* For a picture that the library has made and that covers only a part of its rectangle. `mask` has the same
 * bounds, and a byte for each pixel that is 0 where nothing is to be painted. Both are changed. */
void DrawImageClippedToMask(PDPSPrintPortImpl& port, const PlacedImage& picture,
                            const graphics::ImageRef& mask);

/* Whether such a picture goes as one overprinting image for each ink: to a printer that separates, but has no
 * DeviceN. */
bool goesInkByInk(const PDPSPrintPortImpl& port, const graphics::ColorSpace& space);

/* With a byte for each component. */
graphics::ImageRef blankImage(const graphics::ColorSpaceRef& space, const graphics::IntRect& bounds);

}  // namespace tovk
