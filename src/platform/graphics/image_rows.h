/* The rows of an image from the top down, wherever they come from: memory, or the tiles of a producer. Only
 * one band of tiles is held at a time. */
#pragma once

#include "platform/graphics/image.h"

namespace tovk::graphics {

class ImageRows {
 public:
  ImageRows(const ImageRef& image, const ImageRequest& request);

  /* The image that the rows belong to: the original, or its producer's replacement. Null after a failure. */
  const ImageRef& source() const { return source_; }
  /* The part of the original image that `source()` shows, in pixels of the original. */
  const IntRect& covered() const { return covered_; }

  /* Whether the source holds all its samples itself. */
  bool inMemory() const { return inMemory_; }

  /* Returns row `y` of the source, valid until the next call; null when it is missing. `y` must not
   * decrease. */
  const uint8_t* row(int y);
  /* Reads the remaining tiles, so that the producer can finish. */
  void finish();

 private:
  bool nextTile(VirtualImageTile& tile);
  bool nextBand();

  ImageRef source_;
  IntRect covered_;
  bool inMemory_ = false;
  TAVRef<VirtualImageIterator> iterator_; /* null after the last tile */
  VirtualImageTile band_; /* the current row of tiles, joined to the full width of the source */
};

}  // namespace tovk::graphics
