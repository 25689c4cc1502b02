/* A bounded cache of things that were computed for pages. It owns them, and when it is full it drops the one
 * that was inserted longest ago. Plug-ins make caches of their own through the CoreTool table. */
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

  /* Null when the page has nothing. The cache stays the owner. */
  CCachedData* Lookup(PDDoc doc, int32_t pageNumber) const;
  /* Replaces what the page had. */
  void Insert(PDDoc doc, int32_t pageNumber, std::unique_ptr<CCachedData> data);
  void forget(PDDoc doc);

 private:
  struct Entry {
    uint32_t docSerial; /* a later document may get the address of a closed one, but not this */
    int32_t pageNumber;
    std::unique_ptr<CCachedData> data;
  };

  const size_t capacity_;
  Vector<Entry> entries_; /* oldest first */
};

/* What a plug-in keeps for a page. `release` may be null; it is called when the entry is dropped. */
struct PDPerPageCacheValue {
  void (*release)(void* argument);
  void* argument;
};

extern "C" {
/* Null without memory, and for a capacity below 1. */
CPerPageCache* CPerPageCacheNew(int32_t capacity);
/* Inserting the value that the page has changes nothing. */
void CPerPageCacheInsertEntry(CPerPageCache* cache, PDDoc doc, int32_t pageNumber, void (*release)(void*),
                              void* argument);
/* Returns whether the page has a value; `value` is all null otherwise. */
BXBool CPerPageCacheLookupEntry(const CPerPageCache* cache, PDDoc doc, int32_t pageNumber,
                                PDPerPageCacheValue* value);
/* Drops all entries. Null is ignored. */
void CPerPageCacheDelete(CPerPageCache* cache);
}

}  // namespace tovk
