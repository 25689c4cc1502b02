/* Open files of the default file system. */
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

#include "support/files/file.h"
#include "support/files/local/local.h"
#include "support/files/local/open_file.h"
#include "support/os/file.h"

namespace tovk::local {
namespace {

/* A file without any write permission is refused for writing, even for root. */
bool isReadOnly(const char* path) {
  // If stat fails the answer is false, so a file that does not exist yet can still be created.
  // Mode 0444 counts as read-only, 0644 does not.
  struct stat facts;
  return stat(path, &facts) == 0 && !(facts.st_mode & (S_IWUSR | S_IWGRP | S_IWOTH));
}

// A refused permission means "read-only" just when writing was asked for; for reading it keeps its
// general code.
BXErrorCode codeFor(int error, uint16_t mode) {
  return writes(mode) && (error == EACCES || error == EPERM) ? err::fileReadOnly : codeForErrno(error);
}

/* Reads or writes at the file's position and advances it. `move` is os::readAt or os::writeAt. */
template <class Move, class Buffer>
int32_t move(Move move, Buffer* buffer, int32_t itemSize, int32_t count, BXMDFile handle,
             BXErrorCode* error) {
  OpenFile& open = OpenFile::of(handle);
  size_t done = 0;
  size_t wanted = checkedMul(static_cast<size_t>(itemSize), static_cast<size_t>(count));
  *error = codeForErrno(move(open.file.get(), buffer, wanted, open.position, done));
  // The position moves by what was really transferred, even if an error cut it short. The result
  // counts bytes, not items: ten items of 4 bytes give 40.
  open.position += static_cast<int64_t>(done);
  return static_cast<int32_t>(done);
}

// Other files need no preparation and give 0. write and setEOF call this first and leave the file
// alone if it fails.
int prepareToChange(OpenFile& open) {
  return open.mode & kBXFileTemporary ? os::ownAfterFork(open.file, open.owner) : 0;
}

}  // namespace

BXErrorCode open(BXPathName path, uint16_t mode, BXMDFile* handle) {
  *handle = nullptr;
  if (!path) return err::fileError;
  if (!writes(mode) && !(mode & kBXFileRead)) return err::badParameter;
  if (writes(mode) && isReadOnly(textOf(path))) return err::fileReadOnly;

  auto made = std::make_unique<OpenFile>();
  // If no unnamed file can be made, the flag is dropped below and the file is opened by name, so a
  // recorded kBXFileUnnamed means that there really is no name.
  if (mode & kBXFileUnnamed && !os::createUnnamed(Path(textOf(path)).parent_path().c_str(), made->file)) {
    unlink(textOf(path)); /* which only reserved the name */
    made->path = textOf(path);
    made->mode = mode;
    *handle = OpenFile::give(std::move(made));
    return 0;
  }
  mode &= ~kBXFileUnnamed;
  // Writing opens for reading as well. kBXFileCreate alone counts as writing, so it gives O_RDWR
  // with O_CREAT.
  int flags = (writes(mode) ? O_RDWR : O_RDONLY) | (mode & kBXFileCreate ? O_CREAT : 0);
  int error = os::open(textOf(path), flags, made->file);
  if (!error) error = os::lock(made->file.get(), writes(mode));
  /* Truncate only after the lock is ours. */
  if (!error && mode & kBXFileCreate) error = os::resize(made->file.get(), 0);
  if (error) return codeFor(error, mode);
  // Merely a hint to the kernel, so its result does not matter.
  if (mode & kBXFileSequential) posix_fadvise(made->file.get(), 0, 0, POSIX_FADV_SEQUENTIAL);
  // The open descriptor keeps the contents reachable. With the name gone, the space is freed on
  // the last close, even if the process dies.
  if (mode & kBXFileTemporary) unlink(textOf(path));
  made->path = textOf(path);
  made->mode = mode;
  *handle = OpenFile::give(std::move(made));
  return 0;
}

/* Fails unless the path still names the file that is open: otherwise later writes would go to another
 * file. */
BXMDFile reopen(BXMDFile handle, uint16_t mode, BXErrorCode* result) {
  OpenFile& open = OpenFile::of(handle);
  constexpr uint16_t withoutName = kBXFileTemporary | kBXFileUnnamed;
  bool unnamed = open.mode & withoutName;
  // A file without a name is reached through its descriptor; number 7 becomes /proc/self/fd/7.
  std::string path = unnamed ? "/proc/self/fd/" + std::to_string(open.file.get()) : std::string(open.path);
  os::Descriptor file;
  if (writes(mode) && isReadOnly(path.c_str())) {
    *result = err::fileReadOnly;
    return nullptr;
  }
  int error = os::open(path.c_str(), writes(mode) ? O_RDWR : O_RDONLY, file);
  if (!error && !os::isSame(open.file.get(), file.get())) error = ENOENT;
  if (!error) {
    // The old lock goes first so that it cannot stand in the way of the new one. If the new lock
    // is refused, the old one is requested again in its former mode and the old descriptor stays
    // in use.
    os::unlock(open.file.get());
    error = os::lock(file.get(), writes(mode));
    if (error) os::lock(open.file.get(), writes(open.mode));
  }
  if (!error && mode & kBXFileCreate) error = os::resize(file.get(), 0);
  if (!error) {
    error = open.file.close(); /* a delayed write error may show only now */
    // The new descriptor is installed even if closing the old one failed, so the handle still
    // refers to an open file.
    open.file = std::move(file);
    if (!error) open.position = 0;
    // The flags for a missing name are carried over, or the next reopen would look for a path that
    // no longer exists.
    open.mode = mode | (open.mode & withoutName);
  }
  *result = codeFor(error, mode);
  // Null reports the failure but does not free the handle, which still has to be closed.
  return error ? nullptr : handle;
}

BXErrorCode close(BXMDFile handle) {
  // Takes back the ownership that `give` handed out, so the handle is gone afterwards even if
  // closing reports an error.
  std::unique_ptr<OpenFile> open(&OpenFile::of(handle));
  return codeForErrno(open->close());
}

BXErrorCode hardFlush(BXMDFile handle) { return codeForErrno(os::sync(OpenFile::of(handle).file.get())); }

int32_t read(void* buffer, int32_t itemSize, int32_t count, BXMDFile handle, BXErrorCode* error) {
  return move(os::readAt, buffer, itemSize, count, handle, error);
}

int32_t write(const void* buffer, int32_t itemSize, int32_t count, BXMDFile handle, BXErrorCode* error) {
  *error = codeForErrno(prepareToChange(OpenFile::of(handle)));
  if (*error) return 0;
  return move(os::writeAt, buffer, itemSize, count, handle, error);
}

// Just records the position. A place beyond the end is accepted, and nothing is checked against
// the file here.
BXErrorCode setPos(BXMDFile handle, int64_t position) {
  if (position < 0) return err::fileError;
  OpenFile::of(handle).position = position;
  return 0;
}

BXErrorCode getPos(BXMDFile handle, int64_t* position) {
  *position = OpenFile::of(handle).position;
  return 0;
}

BXErrorCode setEOF(BXMDFile handle, int64_t end) {
  OpenFile& open = OpenFile::of(handle);
  int failed = prepareToChange(open);
  if (!failed) failed = os::resize(open.file.get(), end);
  if (failed) return codeForErrno(failed);
  // The position follows the new end: after setting it to 100, the next write starts at byte 100.
  // On failure the position stays where it was.
  open.position = end;
  return 0;
}

BXErrorCode getEOF(BXMDFile handle, int64_t* end) {
  return codeForErrno(os::sizeOf(OpenFile::of(handle).file.get(), *end));
}

// The open descriptor identifies the first file, so its path is not needed. A null other path
// gives false.
BXBool isSameFile(BXMDFile handle, BXPathName, BXPathName otherPath) {
  return otherPath && os::isSame(OpenFile::of(handle).file.get(), textOf(otherPath));
}

BXErrorCode rename(BXMDFile* handle, BXPathName oldPath, BXPathName newPath) {
  OpenFile& open = OpenFile::of(*handle);
  // Copied before the rename, so that running out of memory cannot leave a renamed file with its
  // old path on record.
  String path = textOf(newPath);
  if (int error = os::renameToNew(textOf(oldPath), path.c_str())) return codeForErrno(error);
  open.path = std::move(path);
  return 0;
}

}  // namespace tovk::local
