/*
 * Maps font files read-only and shares each mapping between callers. MappedFile::open identifies
 * the file by the status of its open descriptor, then looks in a list of recent files, and maps
 * only on a miss. One mutex guards the list and stays held during mmap, so two threads that miss
 * together do not map one file twice.
 */
#include "platform/fonts/mapped_file.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>

#include <algorithm>
#include <mutex>
#include <tuple>
#include <vector>

#include "support/files/shortage.h"
#include "support/os/file.h"

namespace tovk::gv {
namespace {

constexpr size_t mostFiles = 32;

/* Tells a file from another that took its place, and from itself before it was written anew. */
using Identity = std::tuple<dev_t, ino_t, off_t, time_t, long>;

struct KnownFile {
  Identity identity;
  MappedFileRef file;
};

MappedFileRef map(int file, size_t size) {
  void* const start = mmap(nullptr, size, PROT_READ, MAP_PRIVATE, file, 0);
  if (start == MAP_FAILED) {
    raiseShortage(errno);
    return nullptr;
  }
  return std::make_shared<const MappedFile>(std::span(static_cast<const uint8_t*>(start), size));
}

}  // namespace

MappedFileRef MappedFile::open(const std::string& path) {
  os::Descriptor file;
  struct stat status;
  const int error = os::open(path.c_str(), O_RDONLY, file);
  raiseShortage(error);
  if (error || fstat(file.get(), &status) || status.st_size <= 0) return nullptr;
  const Identity identity = {status.st_dev, status.st_ino, status.st_size, status.st_mtim.tv_sec,
                             status.st_mtim.tv_nsec};
  static std::mutex mutex;
  static auto& known = *new std::vector<KnownFile>; /* the one used last stands last */
  const std::lock_guard hold(mutex);
  auto place = std::ranges::find(known, identity, &KnownFile::identity);
  if (place == known.end()) {
    const MappedFileRef mapped = map(file.get(), static_cast<size_t>(status.st_size));
    if (!mapped) return nullptr;
    // Drops only the list's reference; the memory stays mapped until the last caller lets go of
    // its own.
    if (known.size() == mostFiles) known.erase(known.begin());
    known.push_back({identity, mapped});
    return mapped;
  }
  // Moves the hit to the end: with A, B, C and a hit on B, the order becomes A, C, B.
  std::rotate(place, place + 1, known.end());
  return known.back().file;
}

MappedFile::~MappedFile() { munmap(const_cast<uint8_t*>(bytes.data()), bytes.size()); }

}  // namespace tovk::gv
