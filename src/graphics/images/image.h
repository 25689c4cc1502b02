/* What image XObjects and inline images have in common: geometry, color space, decode ranges, and a
 * graphics-layer image that is ready to be painted. Nothing changes after construction.
 *
 * A recoverable error, such as a bad Decode array or a broken mask, goes to reportDamage: while content
 * runs it is reported and the image is drawn without that part; at any other time it is raised. */
#pragma once

#include "graphics/color/color_space.h"
#include "objects/images/geometry.h"
#include "support/streams/stream.h"

namespace tovk {

class KelImageProducer;

/* Maps samples, the top row first, onto the unit square. */
inline qel::Matrix ImageUnitSquareMatrix(int width, int height) {
  return {1.0 / width, 0, 0, -1.0 / height, 0, 1};
}

class Image {
 public:
  virtual ~Image() = default;

  /* Installs a color image as the port's current paint, or a mask image as the port's mask. `paintFlags`
   * are qel::ImagePaint flags. */
  virtual void SetOnPort(uint32_t paintFlags, bool alphaIsShape, qel::Port& port) const;
  uint64_t GetDataLength() const { return geometry.dataLength; }
  /* Appends the objects that decode this image and its masks on demand while it is painted (producer.h). */
  virtual void listProducers(Vector<KelImageProducer*>&) const {}

  ImageGeometry geometry; /* describes the samples as the graphics layer gets them: at most 8 bits each */
  int32_t sourceBitsPerComponent = 0;
  bool imageMask = false;
  KelObj streamObject = {};        /* null for an inline image */
  Resource<ColorSpace> colorSpace; /* empty for an image mask */
  std::optional<color::Intent> intent;
  bool hasDecode = false;
  /* One range per component. For an image mask it maps samples to opacity, so it is the Decode array
   * reversed. */
  std::vector<qel::Interval> decode;
  bool interpolate = false;
  CQELImage image;

 protected:
  void SetColorSpace(Resource<ColorSpace> space);
  /* `array` is the Decode entry, or null for the default. Geometry and color space must be known. */
  void ReadDecode(KelObj array);
  void readIntent(KelObj name);
  /* Returns the description of the graphics-layer image, without the samples. */
  qel::Image::Parts imageParts() const;
  void makeImage(qel::Image::Parts parts);

  bool isOpacity = false; /* an image mask or a soft mask */
};

}  // namespace tovk
