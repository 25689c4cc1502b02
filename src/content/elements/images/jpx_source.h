/* A JPEG 2000 image as clients get it: in a color space of PDF, and with at most 8 bits per component. */
#pragma once

#include "content/elements/color/color_space.h"
#include "objects/images/geometry.h"

namespace tovk {

class JPXImageSource : public BXAlloc {
 public:
  /* Reads the header. Raises badParameter for data that cannot be read. */
  explicit JPXImageSource(KelObj stream);

  /* Decodes the whole image. `stream` is the stream given to the constructor, or its copy in another
   * document. */
  Vector<uint8_t> samples(KelObj stream) const;

  ImageGeometry geometry;
  ColorSpaceRef colorSpace;
  int extraBits; /* of the stored samples, beyond 8 */
};

}  // namespace tovk
