/* Inline images, ready to be painted. Their data is read by objects/images/inline_image.h. */
#pragma once

#include "graphics/images/image.h"
#include "objects/images/inline_image.h"

namespace tovk {

class InlineImage final : public Image {
 public:
  /* `namedSpace` is the ColorSpace resource that the image names, unless it names a device space. The
   * samples are copied. */
  InlineImage(KelObj dict, KelObj namedSpace, const InlineImageData& data);
  IOStm OpenDataStream() const override;
};

}  // namespace tovk
