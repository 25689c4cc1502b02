/* The contents of a file in memory. Bytes that were never written are zero.
 *
 * All such files of the process share one memory limit. A file whose growth would exceed the limit moves to
 * an anonymous temporary file. */
#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>

#include "support/not_copied.h"
#include "support/os/file.h"

namespace tovk {

class RamFile {
 public:
  static constexpr int64_t usualLimit = 4 << 20;
  static std::atomic<int64_t> limit; /* in bytes; 0: unlimited */

  int64_t length();
  size_t read(void* buffer, size_t count, int64_t offset);
  void write(const void* data, size_t count, int64_t offset);
  void setLength(int64_t length);

 private:
  /* Zeroed memory that belongs to the process, not to a thread. */
  class Block : NotCopied {
   public:
    explicit Block(int64_t size = 0);
    ~Block();
    void swap(Block& other);

    char* data = nullptr;
    int64_t size = 0;
  };

  void makeRoom(int64_t size);
  void moveToDisk();

  /* Recursive, because an allocation may run low-memory purge procedures that use this file. */
  std::recursive_mutex lock_;
  int64_t length_ = 0;
  Block memory_;
  os::Descriptor disk_; /* once open, holds the data instead of memory_ */
  int diskOwner_ = 0;   /* see os::ownAfterFork */
};

}  // namespace tovk
