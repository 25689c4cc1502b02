/* Decoded samples of large images, kept between draws.
 *
 * They are entries of the thread's resource cache, and so share its budget, and leave with their document and
 * at a memory purge. An image that is drawn once and whole, like the scan of a page, only passes through:
 * samples are kept when it is drawn again, or in parts. */
#pragma once

#include "graphics/images/band_reader.h"

namespace tovk {

/* What is kept of one image. */
class ICDataItem : public CachedRes {
 public:
  /* Of one image. Beyond that the bands of a stream are not kept, and its tiles make room for each other. */
  static constexpr size_t maxBytes = 64 << 20;

  size_t memorySize() const override;
  /* Forgets all samples and the place in the stream. */
  void Rewind();

  std::optional<BandReader> reader;                     /* where the last draw left off */
  qel::ImageTile lastBand;                              /* the one that the reader gave last */
  Vector<qel::ImageTile> bands;                         /* all that it gave, with `keepsBands` */
  Map<std::pair<int, int>, std::vector<uint8_t>> tiles; /* JPEG 2000: by resolution level and index */
  size_t keptBytes = 0;
  bool keepsBands = false;
  bool wasDrawn = false;
};

/* The entry of an image; an empty one is made when there is none. */
Resource<ICDataItem> ImageCacheFindItem(const ImageSourceLayout& layout);

}  // namespace tovk
