/* Caches the decoded samples of large images between draws.
 *
 * The entries live in the thread's resource cache: they share its budget, and are dropped when their
 * document closes or memory is purged. Samples are cached only when an image is drawn again or in parts;
 * an image drawn once and whole, like a scanned page, is just streamed. */
#pragma once

#include "graphics/images/band_reader.h"

namespace tovk {

/* How far the decoding of an image has come. */
struct OneBanderDataRec {
  std::optional<BandReader> reader; /* positioned at the row where the last draw stopped reading */
  qel::VirtualImageTile band;       /* the band that `reader` returned last */
};

/* Identifies a JPEG 2000 tile of an image: its resolution level, then its number. */
using JP2KTileKey = std::pair<int, int>;

/* The cache entry of one image. */
class ICDataItem : public CachedRes {
 public:
  /* The limit per image. A larger image keeps only one band, and JPEG 2000 tiles evict each other. */
  static constexpr size_t maxBytes = 64 << 20;

  size_t memorySize() const override;
  /* Discards all cached samples and the band reader, so that the next draw decodes from the top. */
  void Rewind();

  OneBanderDataRec decoding;
  bool keepsBands = false;
  Vector<qel::VirtualImageTile> bands;          /* all bands read so far, if `keepsBands` */
  Map<JP2KTileKey, std::vector<uint8_t>> tiles; /* the samples of decoded JPEG 2000 tiles */
  size_t curBytes = 0;                          /* the bytes of samples in `bands` and `tiles` */
  /* The open JPEG 2000 data, so that a later draw need not read it again; may be null. */
  JPXStream jpxStream;
  bool wasDrawn = false;
  /* Set while rows are decoded. If the client draws the image again meanwhile, since it is asked whether to
   * cancel or its file waits for bytes, that drawing gets an entry of its own. */
  bool isBeingRead = false;
};

/* Returns the entry of an image; an empty one is made when there is none. */
Resource<ICDataItem> ImageCacheFindItem(const ImageSourceLayout& layout);

/* Keeps the samples of a tile, unless they exceed the limit per image by themselves. When the entry is full,
 * its other tiles are dropped first. */
void ImageCacheAddJP2KTileData(ICDataItem& item, JP2KTileKey key, std::vector<uint8_t> samples);

}  // namespace tovk
