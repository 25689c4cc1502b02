#include "graphics/images/image_cache.h"

namespace tovk {

size_t ICDataItem::memorySize() const {
  constexpr size_t openDecoder = 512 << 10; /* a guess: the buffers of a chain of filters */
  return typicalSize + keptBytes + lastBand.buffer.size() + (reader && !reader->ended() ? openDecoder : 0);
}

void ICDataItem::Rewind() {
  reader.reset();
  lastBand = {};
  bands.clear();
  keepsBands = false;
  tiles.clear();
  keptBytes = 0;
}

Resource<ICDataItem> ImageCacheFindItem(const ImageSourceLayout& layout) {
  const CacheKey key = CacheKeyInit(layout.object, layout.opacityOnly ? atoms::SMaskInData : atoms::Image);
  if (CachedRes* found = CachedResLookup(key)) return Resource<ICDataItem>(static_cast<ICDataItem*>(found));
  const Resource<ICDataItem> item = makeResource<ICDataItem>();
  CachedResInsert(key, *item);
  return item;
}

}  // namespace tovk
