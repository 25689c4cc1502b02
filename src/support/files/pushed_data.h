/* The state of a file whose bytes a client delivers with BXFilePushData: which bytes have arrived, and which
 * have been requested.
 *
 * The bytes are kept in fixed-size pages, in one temporary file for all such files of the thread. The
 * temporary file grows while its file system has room. After that, the pages filled longest ago are reused,
 * and their bytes count as missing again. */
#pragma once

#include "support/files/byte_ranges.h"
#include "support/files/file_classes.h"

namespace tovk {

/* ---- Bytes that have arrived ---- */

struct BXFilePushCache;

/* The temporary file, shared by all BXFilePushCache of the thread. A slot is the place of one page in it. */
class PushedPages : public BXAlloc {
 public:
  static constexpr int64_t pageSize = 32768;

  static std::shared_ptr<PushedPages> ofThread();

  /* Returns a slot for page number `page` of the owner's file. May evict a page of any cache. */
  int32_t acquire(BXFilePushCache* owner, int64_t page);
  void release(int32_t slot);
  /* `offset` counts from the start of the slot. */
  void write(int32_t slot, int64_t offset, const void* data, int32_t count);
  void read(int32_t slot, int64_t offset, void* buffer, int32_t count);

 private:
  struct Slot {
    BXFilePushCache* owner = nullptr;
    int64_t page = 0;
    uint64_t filled = 0; /* the value of `fillings_` when the slot was acquired */
  };

  PushedPages();
  bool PushedDataCacheGrow();
  void PushedDataCacheEvict();

  TempPathName path_;
  File file_;
  Vector<Slot> slots_;
  Vector<int32_t> free_;
  uint64_t fillings_ = 0; /* counts the calls of `acquire` */
};

struct BXFilePushCache : BXAlloc, NotCopied {
  BXFilePushCache() = default;
  ~BXFilePushCache();

  const std::shared_ptr<PushedPages> pages = PushedPages::ofThread();
  ByteRanges held;
  Map<int64_t, int32_t> slots; /* the slot in `pages` of each page number */
};

/* Stores the bytes of a range. Bytes that are held already are not overwritten. */
void BXFilePushCacheStore(BXFilePushCache& cache, const void* data, int64_t offset, int64_t length);
/* Whether every byte of the range is held. */
bool BXFilePushCacheHas(const BXFilePushCache& cache, int64_t offset, int64_t length);
/* Returns the parts of `wanted` that are not held. */
ByteRanges BXFilePushCacheMissing(const BXFilePushCache& cache, const ByteRanges& wanted);
/* Copies a range, which must be held completely, to `buffer`. */
void BXFilePushCacheCopy(const BXFilePushCache& cache, void* buffer, int64_t offset, int64_t length);

/* ---- Bytes that have been requested ---- */

struct BXFileReadRequests {
  ByteRanges outstanding; /* requested, but not yet arrived */
};

/* Returns the parts of `wanted` that have not been requested yet. */
ByteRanges BXFileReadRequestsToAsk(const BXFileReadRequests& requests, const ByteRanges& wanted);
void BXFileReadRequestsNote(BXFileReadRequests& requests, const BXFileRange* ranges, int32_t count);
void BXFileReadRequestsArrived(BXFileReadRequests& requests, int64_t offset, int64_t length);

}  // namespace tovk
