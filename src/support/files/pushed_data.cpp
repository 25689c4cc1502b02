/*
 * Keeps the bytes a client delivers in page-size slots of a temporary file, and tracks which
 * ranges are held or still awaited. Storing cuts a range at page borders, gets a slot for each
 * page, writes, and then marks the bytes as held; copying follows the same page map back. All
 * caches of a thread draw on one pool of slots, so storing into one cache can evict a page of
 * another. Hence a caller must check that a range is held right before it copies it.
 */
#include "support/files/pushed_data.h"

#include <algorithm>

#include "support/files/file_system.h"
#include "support/thread_block.h"

namespace tovk {

// The thread block has only a weak pointer. The pool therefore dies with the last cache that
// shares it, and the next cache creates a new one.
std::shared_ptr<PushedPages> PushedPages::ofThread() {
  std::shared_ptr<PushedPages> pages = block().files->pushedPages.lock();
  if (!pages) {
    pages.reset(new PushedPages);
    block().files->pushedPages = pages;
  }
  return pages;
}

PushedPages::PushedPages()
    : path_(BXGetTempFileSys()),
      file_(File::Open(path_, kBXFileRead | kBXFileWrite | kBXFileCreate, true, true)) {}

int32_t PushedPages::acquire(BXFilePushCache* owner, int64_t page) {
  // With no slot to grow by and none to evict, eviction raises fileError, so `free_` is not empty
  // below.
  if (free_.empty() && !PushedDataCacheGrow()) PushedDataCacheEvict();
  int32_t slot = free_.back();
  free_.pop_back();
  slots_[static_cast<size_t>(slot)] = {owner, page, ++fillings_};
  return slot;
}

// The entry in `slots_` keeps its old owner. Nobody reads it, because eviction runs only while
// `free_` is empty.
void PushedPages::release(int32_t slot) { free_.push_back(slot); }

/* Grows the temporary file by about 2 MB, if twice that much space is free. The first growth may be
 * smaller. */
bool PushedPages::PushedDataCacheGrow() {
  // 2048000 / 32768 is 62 whole pages.
  constexpr int64_t step = 2048000 / pageSize;
  int64_t room = BXFileSysGetStorageFreeSpace(path_.GetFileSys(), path_.Get()) / 2 / pageSize;
  // The first growth accepts a single page, which takes 65536 free bytes. Later ones need room for
  // all 62, or acquire evicts instead.
  if (room < (slots_.empty() ? 1 : step)) return false;
  int32_t old = static_cast<int32_t>(slots_.size());
  int32_t count = old + static_cast<int32_t>(std::min(room, step));
  return attempt([&] {
           // Comes first, so that a full disk leaves the slot tables unchanged.
           BXFileSetEOF64(file_.Get(), count * pageSize);
           slots_.resize(static_cast<size_t>(count));
           free_.reserve(slots_.size()); /* so that freeing a slot never allocates */
           // Pushes the highest number first, so that slots are handed out in ascending order:
           // from 0 to 62 slots, slot 0 is taken first.
           for (int32_t slot = count; slot > old;) free_.push_back(--slot);
         }) == 0;
}

/* Frees the slot that was filled longest ago. All slots must be in use. */
void PushedPages::PushedDataCacheEvict() {
  const auto oldest = std::ranges::min_element(slots_, {}, &Slot::filled);
  require(oldest != slots_.end(), err::fileError);
  // Both records of the page must go together, since a held byte without a slot could not be
  // copied.
  BXRangeListRemove(&oldest->owner->held, oldest->page * pageSize, pageSize);
  oldest->owner->slots.erase(oldest->page);
  release(static_cast<int32_t>(oldest - slots_.begin()));
}

void PushedPages::write(int32_t slot, int64_t offset, const void* data, int32_t count) {
  BXFileSetPos64(file_.Get(), slot * pageSize + offset);
  BXFileWrite(file_.Get(), data, count);
}

void PushedPages::read(int32_t slot, int64_t offset, void* buffer, int32_t count) {
  BXFileSetPos64(file_.Get(), slot * pageSize + offset);
  require(BXFileRead(file_.Get(), buffer, count) == count, err::fileRead);
}

// Slots refer to their owner by plain pointer, so a dying cache must give back all of them.
BXFilePushCache::~BXFilePushCache() {
  for (const auto& [page, slot] : slots) pages->release(slot);
}

namespace {

/* Calls visit(page number, offset in the page, count) for each page that the range touches. */
template <class Visit>
void eachPage(int64_t offset, int64_t length, Visit&& visit) {
  // Offset 32000 and length 1000 give 768 bytes in page 0, then 232 bytes at the start of page 1.
  while (length > 0) {
    int64_t inPage = offset % PushedPages::pageSize;
    int64_t count = std::min(length, PushedPages::pageSize - inPage);
    visit(offset / PushedPages::pageSize, inPage, static_cast<int32_t>(count));
    offset += count;
    length -= count;
  }
}

/* Returns the slot of a page, and acquires one if the page has none. */
int32_t slotFor(BXFilePushCache& cache, int64_t page) {
  if (const auto known = cache.slots.find(page); known != cache.slots.end()) return known->second;
  const int32_t slot = cache.pages->acquire(&cache, page);
  const auto undo = onFailure([&] { cache.pages->release(slot); });
  cache.slots.emplace(page, slot);
  return slot;
}

}  // namespace

void BXFilePushCacheStore(BXFilePushCache& cache, const void* data, int64_t offset, int64_t length) {
  for (const ByteRange& part : missingParts(cache.held, offset, length)) {
    // If bytes 0 to 99 are held and 50 to 149 arrive, the only part starts at 100, which is 50
    // bytes into `data`.
    const char* from = static_cast<const char*>(data) + (part.offset - offset);
    eachPage(part.offset, part.end - part.offset, [&](int64_t page, int64_t inPage, int32_t count) {
      cache.pages->write(slotFor(cache, page), inPage, from, count);
      // Follows the write, so that bytes whose write raised still count as missing.
      BXRangeListAdd(&cache.held, page * PushedPages::pageSize + inPage, count);
      from += count;
    });
  }
}

bool BXFilePushCacheHas(const BXFilePushCache& cache, int64_t offset, int64_t length) {
  return missingParts(cache.held, offset, length).empty();
}

ByteRanges BXFilePushCacheMissing(const BXFilePushCache& cache, const ByteRanges& wanted) {
  ByteRanges missing;
  // The list to subtract comes first.
  BXRangeListDifference(&cache.held, &wanted, &missing);
  return missing;
}

void BXFilePushCacheCopy(const BXFilePushCache& cache, void* buffer, int64_t offset, int64_t length) {
  char* to = static_cast<char*>(buffer);
  eachPage(offset, length, [&](int64_t page, int64_t inPage, int32_t count) {
    cache.pages->read(cache.slots.at(page), inPage, to, count);
    to += count;
  });
}

ByteRanges BXFileReadRequestsToAsk(const BXFileReadRequests& requests, const ByteRanges& wanted) {
  ByteRanges unasked;
  BXRangeListDifference(&requests.outstanding, &wanted, &unasked);
  return unasked;
}

void BXFileReadRequestsNote(BXFileReadRequests& requests, const BXFileRange* ranges, int32_t count) {
  BXRangeListAddArray(&requests.outstanding, ranges, count);
}

void BXFileReadRequestsArrived(BXFileReadRequests& requests, int64_t offset, int64_t length) {
  // Once removed here, bytes that are evicted later can be requested again.
  BXRangeListRemove(&requests.outstanding, offset, length);
}

}  // namespace tovk
