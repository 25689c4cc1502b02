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
    IntRect bounds; /* in image pixels; y grows downward */
    int bitsPerPixel = 8;
    CTAVSharedBuff buffer;        /* null: the image allocates one */
    int64_t rowBytes = 0;         /* 0: rows are packed to whole bytes */
    std::vector<Interval> decode; /* the Decode array; empty: each component's range */
    /* Color key masking: a range of samples for each component. */
    std::vector<std::pair<uint8_t, uint8_t>> colorKey;
    std::vector<float> matte; /* the Matte color that the pixels were preblended with */
    TAVRef<OpiRecord> opi;
    TAVRef<ImageProducer> producer; /* supplies the samples, instead of a buffer */
    bool isStencil = false;         /* a stencil mask whose samples never change, so that it may be cached */
  };

  /* Returns null when the bounds overflow, the sample depth is unsupported or the buffer is too short. */
  static ImageRef make(Parts parts);

  const Parts parts;

  int width() const { return parts.bounds.width(); }
  int height() const { return parts.bounds.height(); }
  int components() const { return parts.space->NumComponents(); }
  int bitsPerComponent() const { return parts.bitsPerPixel / components(); }
  bool IsVirtual() const { return static_cast<bool>(parts.producer); }
  uint8_t* row(int y) const { return parts.buffer.data() + (y - parts.bounds.y0) * parts.rowBytes; }

  explicit Image(Parts parts) : parts(std::move(parts)) {}
};

struct VirtualImageTile {
  CTAVSharedBuff buffer;
  IntRect bounds; /* in pixels of the image that the iterator belongs to */
  int64_t rowBytes = 0;
};

/* Yields tiles of any size from the top down. A tile without a buffer marks the end. */
class VirtualImageIterator : public TAVObject {
 public:
  virtual CTAVError Next(VirtualImageTile& tile) = 0;
};

struct ImageRequest {
  enum Flags { wholeRegion = 1, jpxTileRows = 2, sixteenBits = 4 };
  uint32_t flags = wholeRegion;
  IntRect region;                /* in image pixels; empty: all */
  double scaleX = 1, scaleY = 1; /* device pixels per image pixel when drawn */
};

class ImageProducer : public TAVObject {
 public:
  /* Replaces `image` by an image that either holds its samples or delivers them through `iterator`. If the
   * replacement has a lower resolution, `covered` is set to the part that it shows, in pixels of the
   * original. */
  virtual CTAVError MakeIterator(ImageRef& image, const ImageRequest& request,
                                 TAVRef<VirtualImageIterator>& iterator, IntRect& covered) = 0;

  /* For a consumer that can take the data as it is stored: a dictionary with Bounds, Filter and DecodeParms,
   * which stays empty when the producer has no such data, and a stream of the encoded bytes. */
  virtual CTAVError GetExistingCompressionParams(TAVRef<VYSDict>& params);
  virtual CTAVError GetExistingCompressionStream(TAVRef<TAVSimpleStream>& stream);
};

/* Returns the image with all its samples in memory; an image without a producer is returned itself.
 * `covered` is set to the part that the result shows, in pixels of the original. Rows that the producer
 * did not deliver are zero. `missing` receives the number of rows after the last one delivered. Returns null
 * when the producer fails. */
ImageRef InstantiateImage(const ImageRef& image, const ImageRequest& request, IntRect& covered,
                          int* missing = nullptr);

/* Unpacks `count` samples of `bits` bits to bytes, starting at sample `first`. With `scale`, samples of
 * fewer than 8 bits are stretched to 0..255; pass false for indexes. */
void unpackSamples(const uint8_t* row, int first, int count, int bits, bool scale, uint8_t* out);

/* Copies `count` bits into `row`, starting at `firstBit`. The destination bits must be zero. */
void copyBits(const uint8_t* from, int64_t count, uint8_t* row, int64_t firstBit);

/* Returns a copy of `width` by `height` pixels, with 8 or 16 bits per sample. Each new pixel is the mean
 * of the source pixels that it covers. An Indexed image keeps its depth, and each new pixel is one of the
 * source pixels. Returns null when the size is invalid or the samples cannot be read. Nothing in the library
 * calls it. */
ImageRef Resample(const ImageRef& image, int width, int height, bool sixteenBits = false);

}  // namespace tovk::graphics
