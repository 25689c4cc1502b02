/*
 * Holds a file's contents in one zeroed block, or in an anonymous disk file once the memory limit
 * would be passed. Writing and lengthening go through makeRoom first, which decides where the data
 * lives; after a move to disk the file stays there. Blocks add their size to a process-wide total
 * when created and subtract it when destroyed.
 */
#include "support/files/ram_file.h"

#include <unistd.h>

#include <algorithm>
#include <cstring>

#include "support/files/error_codes.h"
#include "support/memory.h"

namespace tovk {
namespace {

std::atomic<int64_t> bytesInMemory = 0;

void checkSystem(int error) {
  if (error) BXRaise(codeForErrno(error));
}

}  // namespace

std::atomic<int64_t> RamFile::limit = usualLimit;

RamFile::Block::Block(int64_t size) : size(size) {
  if (size > 0) data = static_cast<char*>(BXClientCallocOrRaise(1, static_cast<size_t>(size)));
  // Counted only after the allocation succeeded, because a constructor that raises gets no
  // matching destructor call.
  bytesInMemory += size;
}

RamFile::Block::~Block() {
  BXClientFree(data);
  bytesInMemory -= size;
}

void RamFile::Block::swap(Block& other) {
  std::swap(data, other.data);
  std::swap(size, other.size);
}

int64_t RamFile::length() {
  std::lock_guard hold(lock_);
  return length_;
}

void RamFile::moveToDisk() {
  os::Descriptor file;
  checkSystem(os::createAnonymous(file));
  size_t done;
  checkSystem(os::writeAt(file.get(), memory_.data, static_cast<size_t>(length_), 0, done));
  // Set only after the data was written, so a failure before this leaves the memory block in
  // charge.
  disk_ = std::move(file);
  diskOwner_ = getpid();
  Block().swap(memory_);
}

void RamFile::makeRoom(int64_t size) {
  if (disk_ || size <= memory_.size) return;
  constexpr int64_t smallest = 8192;
  // Growing from 8192 to 10000 bytes allocates 16384, so a series of small writes copies the data
  // rarely.
  int64_t room = std::max({size, memory_.size * 2, smallest});
  bool tooMuch = limit != 0 && bytesInMemory + room - memory_.size > limit;
  /* Over the limit, move the file to disk. If the move fails, stay in memory and exceed the limit. */
  if (tooMuch && attempt([&] { moveToDisk(); }) == 0) return;
  Block bigger(room);
  /* A purge procedure that ran during the allocation may have made room already. */
  if (disk_ || bigger.size <= memory_.size) return;
  if (length_) memcpy(bigger.data, memory_.data, static_cast<size_t>(length_));
  bigger.swap(memory_);
}

size_t RamFile::read(void* buffer, size_t count, int64_t offset) {
  std::lock_guard hold(lock_);
  if (offset >= length_) return 0;
  count = std::min(count, static_cast<size_t>(length_ - offset));
  if (disk_) {
    size_t done;
    checkSystem(os::readAt(disk_.get(), buffer, count, offset, done));
    require(done == count, err::fileRead);
  } else {
    memcpy(buffer, memory_.data + offset, count);
  }
  return count;
}

void RamFile::write(const void* data, size_t count, int64_t offset) {
  std::lock_guard hold(lock_);
  // Raises on overflow before anything has changed.
  int64_t end = checkedAdd(offset, checkedCast<int64_t>(count));
  makeRoom(end);
  if (disk_) {
    checkSystem(os::ownAfterFork(disk_, diskOwner_));
    size_t done;
    checkSystem(os::writeAt(disk_.get(), data, count, offset, done));
  } else {
    memcpy(memory_.data + offset, data, count);
  }
  length_ = std::max(length_, end);
}

void RamFile::setLength(int64_t length) {
  std::lock_guard hold(lock_);
  makeRoom(length);
  if (disk_) {
    checkSystem(os::ownAfterFork(disk_, diskOwner_));
    checkSystem(os::resize(disk_.get(), length));
  } else if (length == 0) {
    Block().swap(memory_);
  } else if (length < length_) {
    // Bytes past the length must stay zero, or a later growth would bring the old data back.
    memset(memory_.data + length, 0, static_cast<size_t>(length_ - length));
  }
  length_ = length;
}

}  // namespace tovk
