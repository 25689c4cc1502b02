/* Caches the decoded samples of large images between draws.
 *
 * The entries live in the thread's resource cache: they share its budget, and are dropped when their
 * document closes or memory is purged. Samples are cached only when an image is drawn again or in parts;
 * an image drawn once and whole, like a scanned page, is just streamed. */
#pragma once

#include "graphics/images/band_reader.h"

namespace tovk {

/* The cache entry of one image. */
class ICDataItem : public CachedRes {
 public:
  /* The limit per image. Beyond it, bands are not cached, and JPEG 2000 tiles evict each other. */
  static constexpr size_t maxBytes = 64 << 20;

  size_t memorySize() const override;
  /* Discards all cached samples and the reader, so that the next draw decodes from the top. */
  void Rewind();

  std::optional<BandReader> reader;   /* positioned at the row where the last draw stopped reading */
  CQELVirtualImageTile lastBand;      /* the band that the reader returned last */
  Vector<CQELVirtualImageTile> bands; /* all bands read so far, if `keepsBands` */
  /* Decoded JPEG 2000 tiles, keyed by resolution level and tile index. */
  Map<std::pair<int, int>, std::vector<uint8_t>> tiles;
  size_t keptBytes = 0;
  bool keepsBands = false;
  bool wasDrawn = false;
};

/* The entry of an image; an empty one is made when there is none. */
Resource<ICDataItem> ImageCacheFindItem(const ImageSourceLayout& layout);

}  // namespace tovk
