/* The producer that feeds a large image to the graphics layer, band by band, when that layer paints it.
 *
 * A failure ends the image there, and stays in `lastError` for the interpreter to report. When a display list
 * is replayed, as for a pattern cell or a soft mask, the interpreter does not look at it. Then a failure that
 * is not the file's, such as a failed read, is raised, so that it becomes an error of the port. */
#pragma once

#include "graphics/images/band_reader.h"

namespace tovk {

inline constexpr int32_t imageUnavailable = 0; /* the id for CTAVError::core that means "the image failed" */

/* Returns the part of an image with the bounds `all` that `request` asks for. */
inline qel::IntRect regionOf(const qel::ImageRequest& request, const qel::IntRect& all) {
  return request.region.empty() ? all : request.region & all;
}

class KelImageProducer final : public qel::ImageProducer {
 public:
  explicit KelImageProducer(ImageSourceLayout layout) : layout(std::move(layout)) {}

  /* When it lowers the resolution, sets `outRect` to the bounds of the whole original image. */
  CTAVError MakeIterator(CQELImage& image, const qel::ImageRequest& request,
                         CQELVirtualImageIterator& iterator, qel::IntRect& outRect) override;
  CTAVError GetExistingCompressionParams(TAVRef<VYSDict>& params) override;
  CTAVError GetExistingCompressionStream(TAVRef<TAVSimpleStream>& stream) override;

  /* Stores the error. Raises it if nobody would see it there and it is not damage. */
  void fail(BXErrorCode code);

  const ImageSourceLayout layout;
  BXErrorCode lastError = 0; /* the error of the last request; 0 for none */
  /* Polled during decoding; when it returns true, the image ends there without an error. It is set only
   * during one draw. */
  std::function<bool()> cancelProc;
};

/* Returns the producer that decodes `image` from an image XObject; null for any other image. */
inline KelImageProducer* FindImageProducer(const qel::Image& image) {
  return dynamic_cast<KelImageProducer*>(image.parts.producer.get());
}

}  // namespace tovk
