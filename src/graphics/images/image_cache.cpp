#include "graphics/images/image_cache.h"

namespace tovk {
namespace {

/* The colors and the opacity of a JPEG 2000 image are in one stream, but have separate entries. */
CacheKey ImageCacheKeyInit(const ImageSourceLayout& layout) {
  return CacheKeyInit(layout.object, layout.opacityOnly ? atoms::SMaskInData : atoms::Image);
}

}  // namespace

size_t ICDataItem::memorySize() const {
  constexpr size_t openDecoder = 512 << 10; /* an estimate of the buffers of a chain of filters */
  const bool isOpen = decoding.reader && !decoding.reader->ended();
  const size_t encoded = jpxStream ? openDecoder + jpxStream->decoder().length() : 0;
  return typicalSize + curBytes + decoding.band.buffer.size() + (isOpen ? openDecoder : 0) + encoded;
}

void ICDataItem::Rewind() {
  decoding.reader.reset();
  decoding.band = {};
  keepsBands = false;
  bands.clear();
  tiles.clear();
  curBytes = 0;
}

Resource<ICDataItem> ImageCacheFindItem(const ImageSourceLayout& layout) {
  const CacheKey key = ImageCacheKeyInit(layout);
  if (CachedRes* found = CachedResLookup(key)) return Resource<ICDataItem>(static_cast<ICDataItem*>(found));
  const Resource<ICDataItem> item = makeResource<ICDataItem>();
  CachedResInsert(key, *item);
  return item;
}

void ImageCacheAddJP2KTileData(ICDataItem& item, JP2KTileKey key, std::vector<uint8_t> samples) {
  const size_t bytes = samples.size();
  if (bytes > ICDataItem::maxBytes) return;
  if (item.curBytes + bytes > ICDataItem::maxBytes) item.Rewind();
  item.tiles.emplace(key, std::move(samples));
  item.curBytes += bytes;
}

}  // namespace tovk
