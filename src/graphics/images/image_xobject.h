/* Image XObjects as cached resources: color images, image masks and soft masks.
 *
 * A small image holds its samples. A large one reads only its dictionary, and is decoded when it is
 * painted. Where JPEG or JPEG 2000 data and the dictionary disagree about the size, the data wins. */
#pragma once

#include "graphics/images/image.h"
#include "graphics/images/producer.h"

namespace tovk {

class ImageXObject;

/* Builds an ImageMaskXObject or a ColorImageXObject. Raises badImage, badColorSpace, numberTooSmall or a type
 * error. */
Resource<ImageXObject> ImageXObjectCreate(KelObj stream);

class ImageXObject : public CachedRes, public Image {
 public:
  static constexpr BXAtom kind = atoms::I;
  static constexpr auto create = ImageXObjectCreate;

  size_t memorySize() const override;
  void listProducers(Vector<KelImageProducer*>& list) const override;
  /* For tests: returns what a BandReader needs to read the samples. */
  const ImageSourceLayout& GetParams() const { return layout_; }

 protected:
  enum class Role { colors, mask };
  ImageXObject(KelObj stream, Role role);
  /* Makes an image of the opacity channel in the JPEG 2000 data of the image `colors`. */
  explicit ImageXObject(const ImageSourceLayout& colors);
  /* Puts the samples into `parts` (for a large image, a producer that decodes them later), and makes
   * `image`. */
  void attachSamples(qel::Image::Parts parts);

  ImageSourceLayout layout_;

 private:
  void readJPXLayout(JPXDecodeStream& data);
  void readPlainLayout(Role role);
  void convertToWorkingSpace();
  void followJPEGHeader();
  void keepFirstComponent();
  int rowsToPaint(int rowsWithData) const;

  TAVRef<KelImageProducer> producer_; /* empty for a small image */
};

class ImageMaskXObject final : public ImageXObject {
 public:
  /* Also accepts a gray image, which some writers use as a Mask. Its gray value is the opacity. */
  explicit ImageMaskXObject(KelObj stream);
};

class SoftMaskImage;

/* Builds the mask from the stream that the SMask entry of an image refers to. */
Resource<SoftMaskImage> SoftMaskImageCreate(KelObj stream);

class SoftMaskImage final : public ImageXObject {
 public:
  static constexpr BXAtom kind = atoms::S;
  static constexpr auto create = SoftMaskImageCreate;

  explicit SoftMaskImage(KelObj stream);
  explicit SoftMaskImage(const ImageSourceLayout& colors);

  std::vector<float> matte; /* the Matte entry; empty when there is none */
};

class ColorImageXObject final : public ImageXObject {
 public:
  explicit ColorImageXObject(KelObj stream);

  size_t memorySize() const override;
  void SetOnPort(uint32_t paintFlags, bool alphaIsShape, qel::Port& port) const override;
  void listProducers(Vector<KelImageProducer*>& list) const override;

  /* At most one of softMask, mask and colorKey is set. */
  Resource<SoftMaskImage> softMask;
  Resource<ImageXObject> mask;
  std::vector<std::pair<uint8_t, uint8_t>> colorKey; /* the lowest and highest sample of each component */

  /* The soft mask has a Matte entry, and was merged into `image` as an alpha channel. */
  bool prematted = false;

 private:
  /* Sets `softMask` from SMask or SMaskInData. Returns the matte color; empty when there is none. */
  std::vector<float> SetUpSoftMask();
  void readMask(KelObj value);
  void removeMatte(std::vector<float> matte);
};

}  // namespace tovk
