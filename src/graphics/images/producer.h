/* The producers that feed large images to the graphics manager, band by band, when it paints them.
 *
 * Nothing is raised into the graphics manager. A failure ends the image there, and stays in `lastError` for
 * the interpreter to report. */
#pragma once

#include "graphics/images/band_reader.h"

namespace tovk {

class KelImageProducer final : public qel::ImageProducer {
 public:
  explicit KelImageProducer(ImageSourceLayout layout) : layout(std::move(layout)) {}

  CTAVError makeIterator(CQELImage& image, const qel::ImageRequest& request,
                         TAVRef<qel::ImageIterator>& iterator, qel::IntRect& covered) override;
  CTAVError GetExistingCompressionParams(TAVRef<VYSDict>& params) override;
  CTAVError GetExistingCompressionStream(TAVRef<TAVSimpleStream>& stream) override;

  const ImageSourceLayout layout;
  BXErrorCode lastError = 0;     /* of the last request */
  std::function<bool()> cancels; /* set for the time of one draw; a yes ends the image without an error */
};

/* For an image whose colors were mixed with a matte: gives each pixel its opacity and then its color, 8 bits
 * each, so that the graphics manager can take the matte out again. */
class KelPremattedImageProducer final : public qel::ImageProducer {
 public:
  /* The two images have the same bounds. */
  KelPremattedImageProducer(CQELImage colors, CQELImage opacities)
      : colors_(std::move(colors)), opacities_(std::move(opacities)) {}

  CTAVError makeIterator(CQELImage& image, const qel::ImageRequest& request,
                         TAVRef<qel::ImageIterator>& iterator, qel::IntRect& covered) override;

 private:
  const CQELImage colors_, opacities_;
};

}  // namespace tovk
