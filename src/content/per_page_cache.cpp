/*
 * Finds page data by a linear search on document serial and page number, and drops the front entry
 * once the capacity is reached. The C functions store a client's callback and argument in an entry
 * whose destructor runs the callback. Replacing, evicting, forgetting and deleting the cache
 * therefore all release the client's data in the same way.
 */
#include "content/per_page_cache.h"

#include "document/document.h"

namespace tovk {
namespace {

struct CPDPerPageCacheEntry final : CPerPageCache::CCachedData {
  explicit CPDPerPageCacheEntry(PDPerPageCacheValue value) : value(value) {}
  ~CPDPerPageCacheEntry() override {
    // An error raised by the callback must not leave a destructor.
    if (value.release) ignoreErrors([&] { value.release(value.argument); });
  }

  const PDPerPageCacheValue value;
};

}  // namespace

CPerPageCache::CCachedData* CPerPageCache::Lookup(PDDoc doc, int32_t pageNumber) const {
  for (const Entry& entry : entries_)
    if (entry.docSerial == doc->serial && entry.pageNumber == pageNumber) return entry.data.get();
  return nullptr;
}

/* The old data is destroyed last, since its destructor may call a client that re-enters the cache. */
void CPerPageCache::Insert(PDDoc doc, int32_t pageNumber, std::unique_ptr<CCachedData> data) {
  const CCachedData* replaced = Lookup(doc, pageNumber);
  // With capacity 2 and pages 1 and 2 stored, inserting page 3 drops page 1, but inserting page 1
  // again replaces only its own data and makes it the newest.
  if (!replaced && entries_.size() == capacity_) replaced = entries_.front().data.get();
  entries_.push_back({doc->serial, pageNumber, std::move(data)});
  if (!replaced) return;
  // Searched for only now, because push_back may have moved the entries; the data's address stays
  // the same.
  const auto entry = std::find_if(entries_.begin(), entries_.end(),
                                  [&](const Entry& one) { return one.data.get() == replaced; });
  const std::unique_ptr<CCachedData> old = std::move(entry->data);
  entries_.erase(entry);
}

void CPerPageCache::forget(PDDoc doc) {
  std::erase_if(entries_, [&](const Entry& entry) { return entry.docSerial == doc->serial; });
}

CPerPageCache* CPerPageCacheNew(int32_t capacity) {
  CPerPageCache* cache = nullptr;
  if (capacity > 0) ignoreErrors([&] { cache = new CPerPageCache(static_cast<size_t>(capacity)); });
  return cache;
}

void CPerPageCacheInsertEntry(CPerPageCache* cache, PDDoc doc, int32_t pageNumber, void (*release)(void*),
                              void* argument) {
  edge([&] {
    PDPerPageCacheValue present;
    // Replacing an identical pair would call `release` on the argument that the new entry still
    // holds.
    if (CPerPageCacheLookupEntry(cache, doc, pageNumber, &present) && present.release == release &&
        present.argument == argument)
      return;
    cache->Insert(doc, pageNumber,
                  std::make_unique<CPDPerPageCacheEntry>(PDPerPageCacheValue{release, argument}));
  });
}

BXBool CPerPageCacheLookupEntry(const CPerPageCache* cache, PDDoc doc, int32_t pageNumber,
                                PDPerPageCacheValue* value) {
  return edge([&] {
    // The cast requires that the cache was filled only through CPerPageCacheInsertEntry.
    const auto* entry = static_cast<CPDPerPageCacheEntry*>(required(cache).Lookup(&checked(doc), pageNumber));
    required(value) = entry ? entry->value : PDPerPageCacheValue{};
    return entry != nullptr;
  });
}

void CPerPageCacheDelete(CPerPageCache* cache) { delete cache; }

}  // namespace tovk
