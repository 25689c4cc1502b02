/* Folders, temporary names and item properties of the default file system. */
#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstring>
#include <string_view>

#include "support/files/local/local.h"
#include "support/os/file.h"
#include "support/thread_block.h"
#include "support/time/clock.h"

namespace tovk::local {
namespace {

// Must wrap the system call directly, because a later library call may overwrite errno.
int errorOf(int result) { return result == -1 ? errno : 0; }

// The fraction is cut, not rounded: 999,999,999 ns gives 999 ms. On false the caller leaves both
// the date and its "known" field alone.
bool dateOf(const struct statx_timestamp& time, BXTimeRec* record) {
  if (!BXSecsToLocalTimeRec(time.tv_sec, record)) return false;
  record->millisecond = static_cast<int16_t>(time.tv_nsec / 1000000);
  return true;
}

/* Sets a field, if the record's `size` covers it. */
#define SET(record, field, value) \
  if (TOVK_HAS_FIELD(record, field)) (record)->field = value

// When nothing can be found at `path`, the record stays as it was and isThere is not set, so a
// caller must have cleared it beforehand.
void describe(const char* path, BXFileSysItemPropsRec* properties) {
  struct statx facts;
  constexpr unsigned wanted = STATX_BASIC_STATS | STATX_BTIME;
  bool dangling = statx(AT_FDCWD, path, 0, wanted, &facts) == -1;
  // If the target of a link cannot be reached, the link itself is described. It is neither a
  // folder nor a regular file, so its type becomes -1.
  if (dangling && statx(AT_FDCWD, path, AT_SYMLINK_NOFOLLOW, wanted, &facts) == -1) return;

  bool folder = S_ISDIR(facts.stx_mode);
  SET(properties, isThere, 1);
  SET(properties, type, static_cast<int16_t>(folder ? 1 : S_ISREG(facts.stx_mode) ? 0 : -1));
  SET(properties, isHidden, Path(path).filename().native().starts_with('.'));
  // Looks at the mode bits, not at the rights of this process: 0444 is read-only, 0464 is not.
  SET(properties, isReadOnly, !(facts.stx_mode & (S_IWUSR | S_IWGRP | S_IWOTH)));
  SET(properties, folderSize, -1);
  BXTimeRec date;
  // Not every file system records a creation time; the mask tells whether statx filled it in.
  if (facts.stx_mask & STATX_BTIME && dateOf(facts.stx_btime, &date)) {
    SET(properties, creationDateKnown, 1);
    SET(properties, creationDate, date);
  }
  if (dateOf(facts.stx_mtime, &date)) {
    SET(properties, modDateKnown, 1);
    SET(properties, modDate, date);
  }
  // The size is split into two halves: 5 GiB is 0x140000000, so fileSize is 0x40000000 and
  // fileSizeHigh is 1.
  if (!folder) {
    SET(properties, fileSize, static_cast<uint32_t>(facts.stx_size));
    SET(properties, fileSizeHigh, static_cast<uint32_t>(facts.stx_size >> 32));
  }
}
#undef SET

// The object behind a BXFolderIterator. A failed opendir leaves `entries` null. `folder` is
// declared first, so that opendir is the constructor's last step and firstFolderItem can still
// read its errno.
struct Iterator : BXAlloc {
  explicit Iterator(const char* path) : folder(path), entries(opendir(path)) {}
  ~Iterator() {
    if (entries) closedir(entries);
  }
  String folder;
  DIR* entries;
};

/* Returns `path` if it is a folder, and otherwise the folder that holds it. Symbolic links are resolved. */
std::string folderNear(BXPathName path) {
  Path real = realPath(path);
  std::error_code ignored;
  // With an error code, is_directory answers false for a missing file instead of throwing, so the
  // parent is taken.
  return std::filesystem::is_directory(real, ignored) ? real : real.parent_path();
}

}  // namespace

BXErrorCode remove(BXPathName path) {
  return path ? codeForErrno(errorOf(unlink(textOf(path)))) : err::fileError;
}

// The umask takes rights away from 0777: with 022 the folder gets 0755.
BXErrorCode createFolder(BXPathName path) {
  return path ? codeForErrno(errorOf(mkdir(textOf(path), 0777))) : err::badParameter;
}

BXErrorCode removeFolder(BXPathName path) {
  if (!path) return err::badParameter;
  int error = errorOf(rmdir(textOf(path)));
  return error == ENOTDIR ? err::notAFolder : codeForErrno(error);
}

/* Also creates the file, so that nobody else can take the name. */
BXPathName getTempPathName(BXPathName near) {
  std::string path;
  os::Descriptor file;
  const int error = os::createTemporary(near ? folderNear(near) : os::temporaryFolder(), path, file);
  const auto remove = onFailure([&] { unlink(path.c_str()); });
  // Set on success too, so that NewFile, which reads it after a null result, does not see the
  // error of an earlier call.
  block().files->temporaryNameError = codeForErrno(error);
  return error ? nullptr : pathName(path);
}

// Bytes, capped at UINT32_MAX: 100,000 blocks of 4096 give 409,600,000, while 2,000,000 blocks
// exceed the range and give 4,294,967,295. A failure gives 0, just like a full disk.
uint32_t getStorageFreeSpace(BXPathName path) {
  struct statvfs facts;
  if (!path || statvfs(folderNear(path).c_str(), &facts) == -1) return 0;
  if (facts.f_blocks == 0) return UINT32_MAX; /* a file system that does not count its blocks */
  uint64_t free;
  bool huge = __builtin_mul_overflow(uint64_t{facts.f_bavail}, uint64_t{facts.f_frsize}, &free);
  return huge ? UINT32_MAX : static_cast<uint32_t>(std::min<uint64_t>(free, UINT32_MAX));
}

// A missing item is no error: the result is 0, and isThere tells the difference.
BXErrorCode getItemProps(BXPathName path, BXFileSysItemPropsRec* properties) {
  if (!path) return 0;
  if (strlen(textOf(path)) >= PATH_MAX) return codeForErrno(ENAMETOOLONG); /* the path is too long to exist */
  describe(textOf(path), properties);
  return 0;
}

// Returns null for an empty folder and raises if the folder cannot be read. The caller must give a
// non-null result to destroyFolderIterator.
BXFolderIterator firstFolderItem(BXPathName folder, BXFileSysItemPropsRec* properties, BXPathName* item) {
  require(folder && *textOf(folder));
  auto iterator = std::make_unique<Iterator>(textOf(folder));
  if (!iterator->entries) BXRaise(errno == ENOTDIR ? err::notAFolder : codeForErrno(errno));
  auto handle = reinterpret_cast<BXFolderIterator>(iterator.get());
  // Until release, the unique_ptr owns the iterator, so the folder is closed if there is no item
  // or if reading raises.
  if (!nextFolderItem(handle, properties, item)) return nullptr;
  iterator.release();
  return handle;
}

BXBool nextFolderItem(BXFolderIterator handle, BXFileSysItemPropsRec* properties, BXPathName* item) {
  auto& iterator = *reinterpret_cast<Iterator*>(handle);
  std::string_view name;
  do {
    // readdir returns null both at the end and on an error, and leaves errno alone at the end.
    // Without the reset, an old error would look like a failed read.
    errno = 0;
    dirent* entry = readdir(iterator.entries);
    if (!entry) {
      require(errno == 0, codeForErrno(errno));
      return false;
    }
    name = entry->d_name;
  } while (name == "." || name == "..");
  // Entries are bare names, so the folder is put in front. This also copies the name, which lies
  // in a buffer that the next readdir may overwrite.
  Path path = Path(iterator.folder) / name;
  if (properties) describe(path.c_str(), properties);
  if (item) *item = pathName(path);
  return true;
}

void destroyFolderIterator(BXFolderIterator iterator) { delete reinterpret_cast<Iterator*>(iterator); }

}  // namespace tovk::local
