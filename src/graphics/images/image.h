/* What image XObjects and inline images have in common: geometry, color space, decode ranges, and an image of
 * the graphics manager that is ready to be painted. Nothing changes after construction.
 *
 * A fault that leaves the picture plain, such as a bad Decode array or a broken mask, goes to reportDamage:
 * while content runs it is reported and the image is drawn without that part; at any other time it is raised.
 */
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

  /* Makes a color image the port's color, and a mask its mask. `paintFlags` are those of qel::ImagePaint. */
  virtual void SetOnPort(uint32_t paintFlags, bool alphaIsShape, qel::Port& port) const;
  /* The decoded data, before any converter. */
  virtual IOStm OpenDataStream() const = 0;
  uint64_t GetDataLength() const { return geometry.dataLength; }
  /* Appends the producers that painting it will call. */
  virtual void listProducers(Vector<KelImageProducer*>&) const {}

  ImageGeometry geometry; /* of the samples as the graphics manager gets them: at most 8 bits each */
  int32_t sourceBitsPerComponent = 0;
  bool imageMask = false;
  KelObj streamObject = {};        /* null for an inline image */
  Resource<ColorSpace> colorSpace; /* empty for an image mask */
  std::optional<color::Intent> intent;
  bool hasDecode = false;
  /* A pair for each component. That of an image mask maps samples to opacity, which is the array turned
   * round. */
  std::vector<qel::Interval> decode;
  bool interpolate = false;
  CQELImage image;

 protected:
  void SetColorSpace(Resource<ColorSpace> space);
  /* `array` is the Decode entry, or null for the default. Geometry and color space must be known. */
  void ReadDecode(KelObj array);
  void readIntent(KelObj name);
  /* The parts of the graphics manager's image, but for its samples. */
  qel::Image::Parts imageParts() const;
  void makeImage(qel::Image::Parts parts);

  bool isOpacity = false; /* an image mask or a soft mask */
};

}  // namespace tovk
