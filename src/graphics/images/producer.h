/* The producers that feed large images to the graphics layer, band by band, when it paints them.
 *
 * Nothing is raised into the graphics layer. A failure ends the image there, and stays in `lastError` for
 * the interpreter to report. */
#pragma once

#include "graphics/images/band_reader.h"

namespace tovk {

class KelImageProducer final : public qel::ImageProducer {
 public:
  explicit KelImageProducer(ImageSourceLayout layout) : layout(std::move(layout)) {}

  CTAVError MakeIterator(CQELImage& image, const qel::ImageRequest& request,
                         CQELVirtualImageIterator& iterator, qel::IntRect& covered) override;
  CTAVError GetExistingCompressionParams(TAVRef<VYSDict>& params) override;
  CTAVError GetExistingCompressionStream(TAVRef<TAVSimpleStream>& stream) override;

  const ImageSourceLayout layout;
  BXErrorCode lastError = 0; /* the error of the last request; 0 for none */
  /* Cancel callback, set during one draw; true ends the image without an error. */
  std::function<bool()> cancels;
};

/* Produces an image whose colors were preblended with a Matte color. Each pixel is its opacity followed by
 * its color, 8 bits each, so that the graphics layer can remove the matte. */
class KelPremattedImageProducer final : public qel::ImageProducer {
 public:
  /* The two images have the same bounds. */
  KelPremattedImageProducer(CQELImage colors, CQELImage opacities)
      : colors_(std::move(colors)), opacities_(std::move(opacities)) {}

  CTAVError MakeIterator(CQELImage& image, const qel::ImageRequest& request,
                         CQELVirtualImageIterator& iterator, qel::IntRect& covered) override;

 private:
  const CQELImage colors_, opacities_;
};

}  // namespace tovk
