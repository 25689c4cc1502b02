/* The producer that feeds a large image to the graphics layer, band by band, when that layer paints it.
 *
 * A failure ends the image there, and is left in the ImageReader for the interpreter to report. When a
 * display list is replayed, as for a pattern cell or a soft mask, there is none. Then a failure that is not
 * the file's, such as a failed read or an image that is too large, is raised, so that it becomes an error of
 * the port. */
#pragma once

#include "graphics/images/band_reader.h"

namespace tovk {

inline constexpr int32_t imageUnavailable = 0; /* the id for CTAVError::core that means "the image failed" */

/* Returns the part of an image with the bounds `all` that `request` asks for. */
inline qel::IntRect regionOf(const qel::ImageRequest& request, const qel::IntRect& all) {
  return request.region.empty() ? all : request.region & all;
}

/* A drawing that reads an image. */
struct ImageReader {
  std::function<bool()> cancels; /* polled during decoding; true ends the image there without an error */
  ImageReader* outer = nullptr;  /* the drawing of the same image that this one interrupts; may be null */
  BXErrorCode lastError = 0;     /* 0 for none */
};

class KelImageProducer final : public qel::ImageProducer {
 public:
  explicit KelImageProducer(ImageSourceLayout layout) : layout(std::move(layout)) {}

  /* When it lowers the resolution, sets `outRect` to the bounds of the whole original image. */
  CTAVError MakeIterator(CQELImage& image, const qel::ImageRequest& request,
                         CQELVirtualImageIterator& iterator, qel::IntRect& outRect) override;
  CTAVError GetExistingCompressionParams(TAVRef<VYSDict>& params) override;
  CTAVError GetExistingCompressionStream(TAVRef<TAVSimpleStream>& stream) override;

  /* Leaves the error in `reader`. Without one, raises it if it is not damage, or is a limit. */
  void fail(BXErrorCode code);

  const ImageSourceLayout layout;
  /* The innermost drawing that reads the image, or null. There can be several, since the client may draw it
   * again while it is asked whether to cancel. */
  ImageReader* reader = nullptr;
};

/* Returns the producer that decodes `image` from an image XObject; null for any other image. */
inline KelImageProducer* FindImageProducer(const qel::Image& image) {
  return dynamic_cast<KelImageProducer*>(image.parts.producer.get());
}

}  // namespace tovk
