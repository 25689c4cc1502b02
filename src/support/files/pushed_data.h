/* The bytes of a file that a client has delivered with BXFilePushData.
 *
 * They are kept in one temporary file for all files of the thread, in fixed-size pages. That file grows
 * while its file system has room; after that the pages filled longest ago are reused, and their bytes
 * count as missing again. */
#pragma once

#include "support/files/byte_ranges.h"
#include "support/files/file_classes.h"

namespace tovk {

class PushedData;

/* The temporary file, shared by all PushedData of the thread. */
class PushedPages : public BXAlloc {
 public:
  static constexpr int64_t pageSize = 32768;

  static std::shared_ptr<PushedPages> ofThread();

  int32_t acquire(PushedData* owner, int64_t page);
  void release(int32_t slot);
  void write(int32_t slot, int64_t offset, const void* data, int32_t count);
  void read(int32_t slot, int64_t offset, void* buffer, int32_t count);

 private:
  struct Slot {
    PushedData* owner = nullptr;
    int64_t page = 0;
    uint64_t filled = 0;
  };

  PushedPages();
  bool grow();

  TempPathName path_;
  File file_;
  Vector<Slot> slots_;
  Vector<int32_t> free_;
  uint64_t fillings_ = 0;
};

class PushedData : public BXAlloc {
 public:
  PushedData() : pages_(PushedPages::ofThread()) {}
  ~PushedData();
  PushedData(const PushedData&) = delete;
  PushedData& operator=(const PushedData&) = delete;

  /* Bytes that are held already stay as they are. */
  void store(const void* data, int64_t offset, int64_t length);
  bool has(int64_t offset, int64_t length) const { return missingParts(held, offset, length).empty(); }
  void copy(void* buffer, int64_t offset, int64_t length); /* the whole range must be in `held` */
  void drop(int64_t page);

  ByteRanges held;
  ByteRanges requested; /* asked for, but not yet arrived */

 private:
  /* Calls f(page number, offset in the page, count) for each page that the range touches. */
  template <class F>
  void eachPage(int64_t offset, int64_t length, F&& f);

  std::shared_ptr<PushedPages> pages_;
  Map<int64_t, int32_t> slots_; /* page number to slot of the temporary file */
};

}  // namespace tovk
