/* Images: blocks of samples with a color space, in memory or made on demand by a producer. */
#pragma once

#include "platform/graphics/color_space.h"
#include "platform/graphics/halftone.h"
#include "platform/tav/error.h"
#include "platform/tav/shared_buffer.h"
#include "platform/tav/streams.h"
#include "platform/values/values.h"

namespace tovk::graphics {

class Image;
class ImageProducer;
using ImageRef = TAVRef<Image>;
using ImageList = std::vector<ImageRef>;

class Image : public TAVObject {
 public:
  struct Parts {
    ColorSpaceRef space;
    IntRect bounds; /* row 0 is the top row */
    int bitsPerPixel = 8;
    CTAVSharedBuff buffer; /* none: the image makes its own */
    int64_t rowBytes = 0;  /* 0: rows are packed to whole bytes */
    std::vector<Interval>
        decode; /* what the lowest and the highest sample mean; empty: the component's range */
    std::vector<std::pair<uint8_t, uint8_t>>
        colorKey;             /* pixels whose samples all lie within are not painted */
    std::vector<float> matte; /* the color that the pixels were mixed with, by their opacity */
    TAVRef<OpiRecord> opi;
    TAVRef<ImageProducer> producer; /* of the samples, in place of a buffer */
    bool isStencil = false; /* a stencil mask whose samples never change, so that its shape may be kept */
  };

  /* Empty when there is no such image: bounds that overflow, samples of an odd size, a short buffer. */
  static ImageRef make(Parts parts);

  const Parts parts;

  int width() const { return parts.bounds.width(); }
  int height() const { return parts.bounds.height(); }
  int components() const { return parts.space->components(); }
  int bitsPerComponent() const { return parts.bitsPerPixel / components(); }
  bool isVirtual() const { return static_cast<bool>(parts.producer); }
  uint8_t* row(int y) const { return parts.buffer.data() + (y - parts.bounds.y0) * parts.rowBytes; }

  explicit Image(Parts parts) : parts(std::move(parts)) {}
};

struct ImageTile {
  CTAVSharedBuff buffer;
  IntRect bounds; /* in pixels of the image that the iterator belongs to */
  int64_t rowBytes = 0;
};

/* Tiles in any size, from the top down; an empty buffer is the end. */
class ImageIterator : public TAVObject {
 public:
  virtual CTAVError next(ImageTile& tile) = 0;
};

struct ImageRequest {
  enum Flags { wholeRegion = 1, jpxTileRows = 2, sixteenBits = 4 };
  uint32_t flags = wholeRegion;
  IntRect region;                /* in image pixels; empty: all */
  double scaleX = 1, scaleY = 1; /* how large the pixels will be drawn */
};

class ImageProducer : public TAVObject {
 public:
  /* Puts another image in the place of `image`, complete or with an iterator for its samples. When it answers
   * a reduced picture, `covered` is set to the part of the image that it shows. */
  virtual CTAVError makeIterator(ImageRef& image, const ImageRequest& request,
                                 TAVRef<ImageIterator>& iterator, IntRect& covered) = 0;

  /* For a consumer that can take the data as it is stored: a dictionary with Bounds, Filter and DecodeParms,
   * which stays empty when the producer has no such data, and a stream of the encoded bytes. */
  virtual CTAVError GetExistingCompressionParams(TAVRef<VYSDict>& params);
  virtual CTAVError GetExistingCompressionStream(TAVRef<TAVSimpleStream>& stream);
};

/* An image with all its samples in memory: the image itself unless a producer feeds it. `covered` becomes the
 * part of the image that it shows: its own bounds, unless the producer reduced it. Samples that the producer
 * still owes are 0, and their rows count as `missing`. */
ImageRef instantiate(const ImageRef& image, const ImageRequest& request, IntRect& covered,
                     int* missing = nullptr);

/* Samples of a row as bytes: scaled up to 255, or for indexes as they are. */
void unpackSamples(const uint8_t* row, int first, int count, int bits, bool scale, uint8_t* out);

/* Puts `count` bits into `row`, from `firstBit` on, where it must hold zeros. */
void copyBits(const uint8_t* from, int64_t count, uint8_t* row, int64_t firstBit);

/* A copy of another size, each pixel the mean of those it stands for. Its samples have 8 bits, or 16. */
ImageRef resample(const ImageRef& image, int width, int height, bool sixteenBits = false);

}  // namespace tovk::graphics
