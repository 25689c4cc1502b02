/* The thread's cache of resources, behind the functions of resource.h. */
#pragma once

#include <list>

#include "graphics/resources/resource.h"

namespace tovk {

class ResourceCache {
 public:
  CachedRes* find(const CacheKey& key);
  void insert(const CacheKey& key, CachedRes& resource);
  void remove(const CacheKey& key);
  void resize(const CachedRes& resource);
  void removeForContext(const IPExecContext* context) noexcept;
  void removeForDocument(uint32_t serial);
  bool clear();
  /* Counts a resource that has been built for `key`, if it is large, until it is freed. Raises
   * err::tooComplex when the large ones that are alive take too much memory, even after the cache has been
   * cleared. The cache's own budget does not limit them: a graphics state holds its colors, and `q /C1 cs q
   * /C2 cs` and so on makes thousands of states. */
  void count(const CacheKey& key, const CachedRes& resource);
  void forget(const CachedRes& resource) noexcept;

  /* True while entries are being inserted or removed; the cache must not be purged then. */
  bool busy() const { return busy_; }

  /* All live resources, cached or not, indexed by their graphics-layer object. */
  std::multimap<const TAVObject*, CachedRes*, std::less<>,
                Allocator<std::pair<const TAVObject* const, CachedRes*>>>
      containers;

 private:
  struct Entry {
    CacheKey key;
    CountedPointer<CachedRes> resource;
    size_t bytes;
  };
  using Entries = std::list<Entry, Allocator<Entry>>;
  struct KeyHash {
    size_t operator()(const CacheKey& key) const;
  };
  class Removal;

  void trim();

  Entries entries_; /* most recently used first */
  HashMap<CacheKey, Entries::iterator, KeyHash> index_;
  HashMap<const IPExecContext*, Vector<CacheKey>> keysOfContext_;
  HashMap<const CachedRes*, size_t> large_; /* the large resources that are alive, and their sizes */
  size_t largeBytes_ = 0;
  size_t bytes_ = 0;
  size_t allowance_ = 0; /* extra bytes beyond the budget, for one very large entry */
  bool busy_ = false;
};

/* Has the thread's cache purged when memory runs short or the contents of a page change. */
void ResCacheInit();
/* Undoes ResCacheInit and empties the cache. */
void ResCacheTerm();

}  // namespace tovk
