/*
 * Hands out image rows from top to bottom, whether they lie in memory or come as tiles. The
 * constructor settles the source and treats an image in memory as a single band. Otherwise row()
 * calls nextBand until a band reaches the wanted row, and nextBand builds it from tiles that
 * nextTile has checked. Once the iterator is dropped, no further band follows.
 */
#include "platform/graphics/image_rows.h"

#include <cstring>

#include "support/errors.h"

namespace tovk::graphics {
namespace {

int64_t packedBytes(const IntRect& bounds, int bitsPerPixel) {
  return (int64_t{bounds.width()} * bitsPerPixel + 7) / 8;
}

}  // namespace

ImageRows::ImageRows(const ImageRef& image, const ImageRequest& request) : source_(image) {
  if (image->IsVirtual() && image->parts.producer->MakeIterator(source_, request, iterator_, covered_))
    source_ = {};
  // A replacement that still relies on a producer but came without an iterator has no samples to
  // read.
  if (source_ && source_->IsVirtual() && !iterator_) source_ = {};
  if (!source_) return;
  if (covered_.empty()) covered_ = source_->parts.bounds;
  inMemory_ = !iterator_;
  if (inMemory_) band_ = {source_->parts.buffer, source_->parts.bounds, source_->parts.rowBytes};
}

const uint8_t* ImageRows::row(int y) {
  while (!band_.buffer || y >= band_.bounds.y1)
    if (!nextBand()) return nullptr;
  return y < band_.bounds.y0 ? nullptr : band_.buffer.data() + (y - band_.bounds.y0) * band_.rowBytes;
}

void ImageRows::finish() {
  band_ = {};
  for (VirtualImageTile tile; nextTile(tile);) continue;
}

/* Fetches the next tile; returns false at the end of the image. A tile that lies outside the source's
 * bounds, or whose buffer is too short, also ends the image. */
bool ImageRows::nextTile(VirtualImageTile& tile) {
  tile = {};
  if (iterator_ && !iterator_->Next(tile) && tile.buffer && !tile.bounds.empty() &&
      source_->parts.bounds.contains(tile.bounds)) {
    const int64_t packed = packedBytes(tile.bounds, source_->parts.bitsPerPixel);
    const int64_t size = static_cast<int64_t>(tile.buffer.size());
    // The last row may lack padding. Dividing avoids the overflow that multiplying stride by
    // height could cause.
    if (tile.rowBytes >= packed && size >= packed &&
        (size - packed) / tile.rowBytes >= tile.bounds.height() - 1)
      return true;
  }
  iterator_ = {};
  return false;
}

bool ImageRows::nextBand() {
  if (!iterator_) return false;
  band_ = {};
  VirtualImageTile tile;
  if (!nextTile(tile)) return false;
  const IntRect& all = source_->parts.bounds;
  if (tile.bounds.width() == all.width()) {
    band_ = std::move(tile);
    return true;
  }
  const int bits = source_->parts.bitsPerPixel;
  // The first tile sets the band's height, and later tiles are clipped to it. Joining stops at the
  // right edge before another tile is fetched, as that one belongs to the next band. If the tiles
  // run out early, the partial band is still returned.
  band_.bounds = {all.x0, tile.bounds.y0, all.x1, tile.bounds.y1};
  band_.rowBytes = packedBytes(all, bits);
  band_.buffer = CTAVSharedBuff(static_cast<size_t>(band_.rowBytes) * band_.bounds.height());
  require(static_cast<bool>(band_.buffer), err::outOfMemory);
  do {
    const IntRect part = tile.bounds & band_.bounds;
    for (int y = part.y0; y < part.y1; ++y)
      copyBits(tile.buffer.data() + (y - tile.bounds.y0) * tile.rowBytes, int64_t{part.width()} * bits,
               band_.buffer.data() + (y - band_.bounds.y0) * band_.rowBytes,
               int64_t{part.x0 - all.x0} * bits);
  } while (tile.bounds.x1 < all.x1 && nextTile(tile));
  return true;
}

}  // namespace tovk::graphics
