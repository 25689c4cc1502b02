/* Font files in memory, shared by all threads. */
#pragma once

#include <memory>
#include <span>
#include <string>

namespace tovk::gv {

class MappedFile;
using MappedFileRef = std::shared_ptr<const MappedFile>;

class MappedFile {
 public:
  /* Maps the file, or returns the mapping that the process has; null for an empty file and one that cannot be
   * read. Raises while too many files are open or memory is short. The process keeps the files that were
   * opened last. Otherwise threads that come and go would map the same fonts again and again, and to remove a
   * mapping the system interrupts all other threads. */
  static MappedFileRef open(const std::string& path);

  explicit MappedFile(std::span<const uint8_t> bytes) : bytes(bytes) {}
  ~MappedFile();
  MappedFile(const MappedFile&) = delete;
  MappedFile& operator=(const MappedFile&) = delete;

  const std::span<const uint8_t> bytes;
};

}  // namespace tovk::gv
