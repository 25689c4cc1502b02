/* Files of the machine. The functions return 0 or an errno value. They repeat calls that a signal
 * interrupts, and continue short reads and writes. */
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

namespace tovk::os {

/* A descriptor that closes itself. Close it explicitly where an error of closing matters. */
class Descriptor {
 public:
  Descriptor() = default;
  explicit Descriptor(int number) : number_(number) {}
  Descriptor(Descriptor&& other) noexcept : number_(other.release()) {}
  Descriptor& operator=(Descriptor&& other) noexcept;
  ~Descriptor() { close(); }

  int get() const { return number_; }
  int release();
  int close();
  explicit operator bool() const { return number_ >= 0; }

 private:
  int number_ = -1;
};

/* Opens without blocking. Refuses what is not seekable or has no end: folders, pipes and character
 * devices. */
int open(const char* path, int flags, Descriptor& file);

/* `done` receives the bytes moved, also after an error. A short read means the end of the file. */
int readAt(int file, void* buffer, size_t count, int64_t offset, size_t& done);
int writeAt(int file, const void* data, size_t count, int64_t offset, size_t& done);
int sizeOf(int file, int64_t& size);
int resize(int file, int64_t size);
/* Writes all bytes of one file into another, from its start. */
int copy(int from, int to);

/* fsync of a file or a folder. */
int sync(int file);
int syncFolder(const char* folder);

/* Calls flock without waiting; returns EWOULDBLOCK if a conflicting lock is held. Returns 0 on file
 * systems that have no locks. */
int lock(int file, bool exclusive);
void unlock(int file);

/* Whether two names or descriptors lead to one file. */
bool isSame(int file, int other);
bool isSame(int file, const char* path);

/* Renames; EEXIST when the new name is taken. */
int renameToNew(const char* from, const char* to);
/* Swaps the names of two files atomically. Returns EINVAL where the file system cannot do that. */
int exchange(const char* a, const char* b);

/* Creates a file with an unguessable name that only its owner can read. Closing does not remove it. */
int createTemporary(const std::string& folder, std::string& path, Descriptor& file);
/* Creates a temporary file without a name, which is gone when it is closed. */
int createAnonymous(Descriptor& file);
/* Creates a file without a name, which giveName can name later. Fails on some file systems. */
int createUnnamed(const char* folder, Descriptor& file);
/* Names such a file, or else a copy of it, which `file` then is. EEXIST when the name is taken. */
int giveName(Descriptor& file, const char* path);
/* After a fork, parent and child share the temporary files that were open, and would write over each other's
 * data. Call this before each write: it gives every process but `owner`, the one that made the file, a copy
 * of its own, and notes that in `file` and `owner`. Bytes that were there at the fork must not change until
 * then. */
int ownAfterFork(Descriptor& file, int& owner);
/* Returns the first of $TMPDIR, /tmp and /var/tmp in which this process may create files. */
std::string temporaryFolder();
/* Creates a subfolder of temporaryFolder() that only this user can access. */
int createTemporaryFolder(std::string& folder);

}  // namespace tovk::os
