#include "graphics/resources/cache.h"

#include "document/document.h"
#include "document/globals.h"
#include "document/preferences.h"
#include "graphics/interpreter/machine.h"
#include "graphics/state.h"
#include "objects/document.h"

namespace tovk {
namespace {

constexpr size_t budget = 16 << 20;   /* bytes */
constexpr size_t entryOverhead = 160; /* bytes that the cache itself needs for each entry */
constexpr size_t largeSize = 1 << 20; /* bytes from which on a resource counts as large */
constexpr size_t mostLarge = 1 << 30; /* bytes of all large resources that are alive */
constexpr int32_t purgePriority = 110;

ResourceCache& cache() { return graphicsState().cache; }

/* Removes a document's resources from the cache when the document closes, before its objects are freed. */
struct PurgeAtClose : DocumentPart {
  ~PurgeAtClose() override {
    if (block().graphics) ignoreErrors([&] { cache().removeForDocument(serial); });
  }
  uint32_t serial = 0;
};

void purgeAtClose(KelDoc doc) {
  auto* owner = static_cast<PDDoc>(KelDocGetPDDoc(doc));
  if (owner && !owner->closing) documentPart<PurgeAtClose>(*owner).serial = KelDocGetSerial(doc);
}

/* Whether the object's handle is safe as a cache key. A direct object's slot is reused with the next
 * generation number; at the highest generation, a new object would have the same handle. */
bool hasLastingIdentity(KelObj object) {
  return !KelObjIsDirectTableHeld(object) || object.generation != UINT16_MAX;
}

BXBool purgeForMemory(size_t, void*) { return ResCachePurgeAll(); }

}  // namespace

/* ---- Keys ---- */

CacheKey CacheKeyInit(KelObj object, BXAtom kind) {
  CacheKey key{object, kind};
  if (KelObjIsDirectScalar(object)) return key;
  if (KelDoc doc = KelDocFromIndex(object.value)) {
    key.document = KelDocGetSerial(doc);
    key.changeCount = doc->changeCount;
    key.suppressedICC = preferences().suppressICCSpaces;
  }
  return key;
}

bool operator==(const CacheKey& a, const CacheKey& b) {
  /* Indirect objects are compared by identity, not bit by bit: a handle's type field may have been unknown
   * when the handle was made. */
  const bool sameObject = a.object.indirect && b.object.indirect
                              ? KelObjIdentity(a.object) == KelObjIdentity(b.object)
                              : sameBits(a.object, b.object);
  return sameObject && a.kind == b.kind && a.document == b.document && a.changeCount == b.changeCount &&
         a.suppressedICC == b.suppressedICC && a.context == b.context;
}

size_t ResourceCache::KeyHash::operator()(const CacheKey& key) const {
  return (KelObjIdentity(key.object) * 2053 + key.kind) * 31 + key.changeCount +
         reinterpret_cast<uintptr_t>(key.context);
}

/* ---- The cache ---- */

/* Collects entries removed from the cache. Their resources are released only at the end, when the cache is
 * consistent again, because a resource's destructor may use the cache. */
class ResourceCache::Removal {
 public:
  explicit Removal(ResourceCache& cache) : cache_(cache), wasBusy_(std::exchange(cache.busy_, true)) {}
  ~Removal() {
    taken_.clear();
    cache_.busy_ = wasBusy_;
  }

  void take(Entries::iterator entry) {
    cache_.bytes_ -= entry->bytes;
    if (entry->bytes >= cache_.allowance_) cache_.allowance_ = 0;
    cache_.index_.erase(entry->key);
    taken_.splice(taken_.end(), cache_.entries_, entry);
  }
  void take(const CacheKey& key) {
    if (const auto found = cache_.index_.find(key); found != cache_.index_.end()) take(found->second);
  }

 private:
  ResourceCache& cache_;
  const bool wasBusy_;
  Entries taken_;
};

CachedRes* ResourceCache::find(const CacheKey& key) {
  const auto found = index_.find(key);
  if (found == index_.end()) return nullptr;
  entries_.splice(entries_.begin(), entries_, found->second);
  return found->second->resource.get();
}

void ResourceCache::insert(const CacheKey& key, CachedRes& resource) {
  Removal replaced(*this);
  replaced.take(key);
  if (key.context) keysOfContext_[key.context].push_back(key);
  Entries added;
  added.push_back({key, CountedPointer<CachedRes>(&resource), resource.memorySize() + entryOverhead});
  index_.emplace(key, added.begin());
  bytes_ += added.front().bytes;
  entries_.splice(entries_.begin(), added);
  trim();
}

void ResourceCache::remove(const CacheKey& key) { Removal(*this).take(key); }

void ResourceCache::resize(const CachedRes& resource) {
  const auto found = index_.find(resource.key());
  if (found == index_.end() || found->second->resource.get() != &resource) return;
  Entry& entry = *found->second;
  bytes_ -= entry.bytes;
  entry.bytes = resource.memorySize() + entryOverhead;
  bytes_ += entry.bytes;
  trim();
}

/* Evicts the least recently used entries when the cache is over budget. An entry larger than half the
 * budget is not counted (allowance_), so that it neither evicts all others nor is evicted by the next
 * small entry. */
void ResourceCache::trim() {
  if (bytes_ <= budget + allowance_) return;
  size_t largest = 0;
  for (const Entry& entry : entries_) largest = std::max(largest, entry.bytes);
  allowance_ = largest > budget / 2 ? largest : 0;
  Removal evicted(*this);
  while (entries_.size() > 1 && bytes_ > budget * 3 / 4 + allowance_) evicted.take(std::prev(entries_.end()));
}

void ResourceCache::removeForContext(const IPExecContext* context) noexcept {
  if (keysOfContext_.empty()) return;
  const auto keys = keysOfContext_.extract(context);
  if (!keys) return;
  Removal removed(*this);
  for (const CacheKey& key : keys.mapped()) removed.take(key);
}

void ResourceCache::removeForDocument(uint32_t serial) {
  Removal removed(*this);
  for (auto next = entries_.begin(); next != entries_.end();) {
    const auto entry = next++;
    if (entry->key.document == serial) removed.take(entry);
  }
}

bool ResourceCache::clear() {
  const bool any = !entries_.empty();
  Removal removed(*this);
  while (!entries_.empty()) removed.take(entries_.begin());
  return any;
}

void ResourceCache::count(const CacheKey& key, const CachedRes& resource) {
  const size_t bytes = resource.memorySize();
  if (bytes < largeSize || large_.contains(&resource)) return;
  if (IPMachine* machine = graphicsState().runningMachine) machine->chargeForResource(key, bytes);
  const auto fits = [&] { return largeBytes_ + bytes <= mostLarge; };
  if (!fits() && !busy_) clear();
  if (!fits()) rememberAndRaise(key, err::tooComplex);
  large_.emplace(&resource, bytes);
  largeBytes_ += bytes;
}

void ResourceCache::forget(const CachedRes& resource) noexcept {
  if (const auto counted = large_.extract(&resource)) largeBytes_ -= counted.mapped();
}

/* ---- Resources ---- */

CachedRes::~CachedRes() {
  ClearContainer();
  if (block().graphics) cache().forget(*this);
}

void CachedRes::SetContainer(const TAVObject* container) {
  if (container == container_) return;
  ClearContainer();
  if (container) cache().containers.emplace(container, this);
  container_ = container;
}

void CachedRes::ClearContainer() noexcept {
  const TAVObject* container = std::exchange(container_, nullptr);
  if (!container || !block().graphics) return;
  const auto [first, end] = cache().containers.equal_range(container);
  const auto own = std::find_if(first, end, [&](const auto& entry) { return entry.second == this; });
  if (own != end) cache().containers.erase(own);
}

CachedRes* CachedResFindForContainer(const TAVObject* container, BXAtom kind) {
  CachedRes* newest = nullptr;
  for (auto [entry, end] = cache().containers.equal_range(container); entry != end; ++entry)
    if (entry->second->key().kind == kind) newest = entry->second;
  return newest;
}

CachedRes* CachedResLookup(const CacheKey& key) { return cache().find(key); }

void CachedResInsert(const CacheKey& key, CachedRes& resource) {
  if (resource.key_.kind == BXAtomNull) resource.key_ = key;
  cache().count(key, resource);
  if (!hasLastingIdentity(key.object)) return;
  if (key.document) purgeAtClose(KelDocFromIndex(key.object.value));
  cache().insert(key, resource);
}

void CachedResRemove(const CacheKey& key) { cache().remove(key); }
void CachedResRemoveForContext(const IPExecContext* context) noexcept { cache().removeForContext(context); }
void CachedResResize(const CachedRes& resource) { cache().resize(resource); }
void ResCachePurgeDoc(KelDoc doc) { cache().removeForDocument(KelDocGetSerial(doc)); }
bool ResCachePurgeAll() { return !cache().busy() && cache().clear(); }

void ResCacheInit() {
  BXMemoryPurgeProcAdd(purgeForMemory, nullptr, purgePriority);
  globals().purgeResources = ResCachePurgeDoc;
}

void ResCacheTerm() {
  BXMemoryPurgeProcRemove(purgeForMemory, nullptr);
  globals().purgeResources = nullptr;
  ResCachePurgeAll();
}

}  // namespace tovk
