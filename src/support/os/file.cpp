/*
 * Wraps the system calls for files so that callers get an errno value as the result and an
 * interrupted call is repeated. Functions that open something hold it in a local `Descriptor` or
 * hand it over at once, so early returns close it. Reading and writing take explicit offsets and
 * leave the file position alone. Temporary files build on this: they can be made with or without a
 * name, named later, or copied for a process that has forked.
 */
#include "support/os/file.h"

#include <fcntl.h>
#include <stdio.h>
#include <stdlib.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <utility>

namespace tovk::os {
namespace {

/* Runs a system call, again after each EINTR, and returns its result. */
template <class F>
auto call(F&& f) {
  auto result = f();
  while (result == -1 && errno == EINTR) result = f();
  return result;
}

template <class F>
int errorOf(F&& f) {
  return call(f) == -1 ? errno : 0;
}

/* Like `call`, for what opens a file. In a process without standard streams the file could get the number of
 * one, and receive what the process prints, so it is given a higher number. */
template <class F>
int callOpen(F&& f) {
  const int number = call(f);
  // Failures pass through here as well, with errno still set for the caller.
  if (number == -1 || number > STDERR_FILENO) return number;
  const int higher = call([&] { return fcntl(number, F_DUPFD_CLOEXEC, STDERR_FILENO + 1); });
  // Closing the low number may overwrite errno, which the caller needs if the duplication failed.
  const int error = errno;
  ::close(number);
  errno = error;
  return higher;
}

std::string linkOf(int file) { return "/proc/self/fd/" + std::to_string(file); }

// Inode numbers are unique only within one device, so both must agree.
bool isSame(const struct stat& a, const struct stat& b) {
  return a.st_dev == b.st_dev && a.st_ino == b.st_ino;
}

}  // namespace

Descriptor& Descriptor::operator=(Descriptor&& other) noexcept {
  // The old descriptor moves into `other` and is closed when that is destroyed.
  std::swap(number_, other.number_);
  return *this;
}

int Descriptor::release() { return std::exchange(number_, -1); }

int Descriptor::close() {
  // Giving up the number first makes a second close, or the destructor after it, do nothing.
  int number = release();
  /* After EINTR the descriptor is closed all the same, and its number may be somebody else's by now. */
  return number >= 0 && ::close(number) == -1 && errno != EINTR ? errno : 0;
}

int open(const char* path, int flags, Descriptor& file) {
  // O_NONBLOCK keeps the open from waiting for the other end of a pipe, which is refused below.
  int number = callOpen([&] { return ::open(path, flags | O_CLOEXEC | O_NOCTTY | O_NONBLOCK, 0666); });
  if (number == -1) return errno;
  Descriptor opened(number);
  struct stat facts;
  if (fstat(number, &facts) == -1) return errno;
  if (S_ISDIR(facts.st_mode)) return EISDIR;
  if (!S_ISREG(facts.st_mode) && !S_ISBLK(facts.st_mode)) return ESPIPE;
  // Only now is the caller's descriptor replaced; after an error it is unchanged.
  file = std::move(opened);
  return 0;
}

int readAt(int file, void* buffer, size_t count, int64_t offset, size_t& done) {
  for (done = 0; done < count;) {
    ssize_t got = call([&] {
      return pread(file, static_cast<char*>(buffer) + done, count - done,
                   offset + static_cast<int64_t>(done));
    });
    if (got == -1) return errno;
    // The end of the file is no error: the caller sees it by `done` being less than `count`.
    if (got == 0) break;
    done += static_cast<size_t>(got);
  }
  return 0;
}

int writeAt(int file, const void* data, size_t count, int64_t offset, size_t& done) {
  for (done = 0; done < count;) {
    ssize_t put = call([&] {
      return pwrite(file, static_cast<const char*>(data) + done, count - done,
                    offset + static_cast<int64_t>(done));
    });
    if (put == -1) return errno;
    // Without this, a write that makes no progress would repeat forever.
    if (put == 0) return ENOSPC;
    done += static_cast<size_t>(put);
  }
  return 0;
}

int sizeOf(int file, int64_t& size) {
  struct stat facts;
  if (fstat(file, &facts) == -1) return errno;
  size = facts.st_size;
  return 0;
}

int resize(int file, int64_t size) {
  return errorOf([&] { return ftruncate(file, size); });
}

int sync(int file) {
  int error = errorOf([&] { return fsync(file); });
  return error == EINVAL || error == EROFS ? 0 : error; /* the file does not support syncing */
}

int syncFolder(const char* folder) {
  Descriptor opened(call([&] { return ::open(folder, O_RDONLY | O_DIRECTORY | O_CLOEXEC); }));
  /* A folder that one may write into but not list cannot be synced. */
  if (!opened) return errno == EACCES ? 0 : errno;
  return sync(opened.get());
}

int lock(int file, bool exclusive) {
  int error = errorOf([&] { return flock(file, (exclusive ? LOCK_EX : LOCK_SH) | LOCK_NB); });
  // Any other failure is taken to mean that the file system has no locks, and counts as success.
  return error == EWOULDBLOCK ? error : 0;
}

void unlock(int file) { flock(file, LOCK_UN); }

bool isSame(int file, int other) {
  struct stat a, b;
  return fstat(file, &a) == 0 && fstat(other, &b) == 0 && isSame(a, b);
}

bool isSame(int file, const char* path) {
  struct stat a, b;
  // `stat` follows symbolic links, so a link to the file counts as the same file.
  return fstat(file, &a) == 0 && stat(path, &b) == 0 && isSame(a, b);
}

int renameToNew(const char* from, const char* to) {
  int error = errorOf([&] { return renameat2(AT_FDCWD, from, AT_FDCWD, to, RENAME_NOREPLACE); });
  if (error != EINVAL && error != ENOSYS) return error;
  struct stat facts; /* RENAME_NOREPLACE is not supported: test first, then rename */
  // `lstat` does not follow links, so even a dangling link makes the name count as taken.
  if (lstat(to, &facts) == 0) return EEXIST;
  return errorOf([&] { return rename(from, to); });
}

int exchange(const char* a, const char* b) {
  int error = errorOf([&] { return renameat2(AT_FDCWD, a, AT_FDCWD, b, RENAME_EXCHANGE); });
  // Callers need to test for just one value, whether the kernel or the file system lacks the
  // exchange.
  return error == ENOSYS ? EINVAL : error;
}

int createTemporary(const std::string& folder, std::string& path, Descriptor& file) {
  // mkostemp replaces the X's in place, so `name` holds the real path afterwards.
  std::string name = folder + "/PelXXXXXX";
  int number = callOpen([&] { return mkostemp(name.data(), O_CLOEXEC); });
  if (number == -1) return errno;
  file = Descriptor(number);
  path = std::move(name);
  return 0;
}

int createAnonymous(Descriptor& file) {
  std::string name;
  int error = createTemporary(temporaryFolder(), name, file);
  // The data lives on until the last descriptor for it is closed.
  if (!error) unlink(name.c_str());
  return error;
}

int createUnnamed(const char* folder, Descriptor& file) {
  Descriptor made(callOpen([&] { return ::open(folder, O_TMPFILE | O_RDWR | O_CLOEXEC, 0600); }));
  if (!made) return errno;
  // Linking goes through /proc, so without it the file could never be named by a link. Failing
  // here lets the caller choose another way early.
  if (access(linkOf(made.get()).c_str(), F_OK) == -1) return errno; /* giveName needs it */
  file = std::move(made);
  return 0;
}

int giveName(Descriptor& file, const char* path) {
  const std::string link = linkOf(file.get());
  // AT_SYMLINK_FOLLOW makes the new name refer to the open file itself, not to the link in /proc.
  int error = errorOf([&] { return linkat(AT_FDCWD, link.c_str(), AT_FDCWD, path, AT_SYMLINK_FOLLOW); });
  if (!error || error == EEXIST) return error;
  /* A process may be allowed to create files, but not links. */
  Descriptor named(callOpen([&] { return ::open(path, O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0600); }));
  if (!named) return errno;
  error = copy(file.get(), named.get());
  if (error) {
    // Leaves no partial copy under the final name; `file` is still the unnamed original.
    unlink(path);
  } else {
    file = std::move(named);
  }
  return error;
}

int copy(int from, int to) {
  char bytes[0x4000];
  for (int64_t at = 0;;) {
    size_t got = 0, put = 0;
    int error = readAt(from, bytes, sizeof bytes, at, got);
    if (!error) error = writeAt(to, bytes, got, at, put);
    // A block that is not full ends the copy: 40000 bytes go as 16384, 16384 and 7232. A file of
    // exactly 32768 bytes takes a third, empty read. The target is not shortened if it was longer.
    if (error || got < sizeof bytes) return error;
    at += static_cast<int64_t>(put);
  }
}

int ownAfterFork(Descriptor& file, int& owner) {
  const int self = getpid();
  if (owner == self) return 0;
  Descriptor own;
  int error = createAnonymous(own);
  if (!error) error = copy(file.get(), own.get());
  // `file` and `owner` change together and only after a complete copy, so the next call after a
  // failure tries again.
  if (error) return error;
  file = std::move(own);
  owner = self;
  return 0;
}

std::string temporaryFolder() {
  // Returns null in a process that runs with raised privileges, such as a setuid program; the
  // variable is then ignored.
  const char* wish = secure_getenv("TMPDIR");
  for (const char* folder : {wish, "/tmp", "/var/tmp"})
    if (folder && *folder == '/' && access(folder, W_OK | X_OK) == 0) return folder;
  // Returned even though the tests failed, so the error appears when something is created there.
  return "/tmp";
}

int createTemporaryFolder(std::string& folder) {
  std::string name = temporaryFolder() + "/PelXXXXXX";
  if (!mkdtemp(name.data())) return errno;
  folder = std::move(name);
  return 0;
}

}  // namespace tovk::os
