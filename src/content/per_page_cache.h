/* A bounded cache of data computed for pages. It owns the data, and when full it drops the entry that was
 * inserted longest ago. Plug-ins create caches of their own with the C functions below, which they reach
 * through an HFT. */
#pragma once

#include <memory>

#include "support/memory.h"
#include "tovk/pd/types.h"

namespace tovk {

class CPerPageCache : public BXAlloc {
 public:
  struct CCachedData : BXAlloc {
    virtual ~CCachedData() = default;
  };

  explicit CPerPageCache(size_t capacity) : capacity_(capacity) {}

  /* Returns the page's data, or null. The cache keeps ownership. */
  CCachedData* Lookup(PDDoc doc, int32_t pageNumber) const;
  /* Takes ownership of `data` and replaces any earlier data of the page. */
  void Insert(PDDoc doc, int32_t pageNumber, std::unique_ptr<CCachedData> data);
  void forget(PDDoc doc);

 private:
  struct Entry {
    uint32_t docSerial; /* not the PDDoc, whose address a later document may reuse */
    int32_t pageNumber;
    std::unique_ptr<CCachedData> data;
  };

  const size_t capacity_;
  Vector<Entry> entries_; /* oldest first */
};

/* A plug-in's data for a page. `release` may be null; it is called with `argument` when the entry is
 * dropped. */
struct PDPerPageCacheValue {
  void (*release)(void* argument);
  void* argument;
};

extern "C" {
/* Returns null if memory runs out or `capacity` is below 1. */
CPerPageCache* CPerPageCacheNew(int32_t capacity);
/* Stores `release` and `argument` as the page's value. Does nothing if the page already has exactly this
 * pair. */
void CPerPageCacheInsertEntry(CPerPageCache* cache, PDDoc doc, int32_t pageNumber, void (*release)(void*),
                              void* argument);
/* Returns whether the page has a value; `value` is all null otherwise. */
BXBool CPerPageCacheLookupEntry(const CPerPageCache* cache, PDDoc doc, int32_t pageNumber,
                                PDPerPageCacheValue* value);
/* Drops all entries. Null is ignored. */
void CPerPageCacheDelete(CPerPageCache* cache);
}

}  // namespace tovk
