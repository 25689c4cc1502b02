/* Inline images, ready to be painted. Their data is read by objects/images/inline_image.h. */
#pragma once

#include "graphics/images/image.h"
#include "objects/images/inline_image.h"

namespace tovk {

class InlineImage : public Image {
 protected:
  InlineImage(KelObj dict, const InlineImageData& data);
  /* Reads Decode, copies the samples and makes `image`. Call it when the color space is known. */
  void takeSamples(KelObj dict, const InlineImageData& data);
};

/* Makes a color image or an image mask, as `dict` says. `namedSpace` is the ColorSpace resource that the
 * image names, unless it names a device space. The samples are copied. */
std::shared_ptr<InlineImage> InlineImageCreate(KelObj dict, KelObj namedSpace, const InlineImageData& data);

}  // namespace tovk
