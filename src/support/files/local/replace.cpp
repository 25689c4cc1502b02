/* Replaces an old file by a finished new one. The two files swap names, so that the old file exists until the
 * new name is safely on disk, and can be swapped back if that fails. Where names cannot be swapped although
 * the old file may be written (it is a mount of its own, or its folder may not be changed), the new file is
 * copied into it. */
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>

#include "support/files/file.h"
#include "support/files/local/local.h"
#include "support/files/local/open_file.h"

namespace tovk::local {
namespace {

/* Gives the new file the owner, group and mode of the old one. When the group cannot be kept, the new
 * group gets no more rights than others. */
int copyRights(int from, int to) {
  struct stat old;
  if (fstat(from, &old) == -1) return errno;
  mode_t mode = old.st_mode & 0777;
  if (fchown(to, static_cast<uid_t>(-1), old.st_gid) == -1) mode = (mode & ~070u) | ((mode & 07) << 3);
  if (fchmod(to, mode) == -1) return errno;
  /* Only root can change the owner. */
  return fchown(to, old.st_uid, static_cast<gid_t>(-1)) == -1 && errno != EPERM ? errno : 0;
}

/* Opens the file to be replaced. A missing one is created, so that it has the default mode under the
 * umask. */
int openTarget(const char* path, bool& made, os::Descriptor& target) {
  int error = os::open(path, O_RDONLY, target);
  made = error == ENOENT;
  if (made) return os::open(path, O_RDONLY | O_CREAT | O_EXCL, target);
  if (error) return error;
  struct stat facts;
  if (fstat(target.get(), &facts) == -1) return errno;
  if (!S_ISREG(facts.st_mode)) return ESPIPE;
  bool writable =
      facts.st_mode & (S_IWUSR | S_IWGRP | S_IWOTH) && faccessat(AT_FDCWD, path, W_OK, AT_EACCESS) == 0;
  if (!writable) return EPERM;
  return os::lock(target.get(), false); /* the shared lock fails if somebody is writing the file */
}

/* Reopens the new file read-only, with a shared lock. */
int becomeReader(OpenFile& open, const char* path) {
  os::Descriptor reader;
  int error = os::open(path, O_RDONLY, reader);
  if (error) return error;
  error = open.close();
  open.file = std::move(reader);
  open.mode = kBXFileRead;
  return error ? error : os::lock(open.file.get(), false);
}

/* Moves the file at `path` to `target`, and deletes the old target once the folder is on disk. Returns ESTALE
 * if that is not the open file `old`, unless `old` is null. */
int trade(const char* path, const char* target, BXMDFile old) {
  const auto isOld = [&](const char* place) {
    return !old || os::isSame(OpenFile::of(old).file.get(), place);
  };
  if (!isOld(target)) return ESTALE;
  std::string folder = Path(target).parent_path();
  int error = os::exchange(path, target);
  if (error == EINVAL) { /* RENAME_EXCHANGE is unsupported: use a plain rename, which cannot be undone */
    if (::rename(path, target) == -1) return errno;
    os::syncFolder(folder.c_str());
    return 0;
  }
  if (error) return error;
  /* Look again: another program may have replaced the target just before. */
  error = isOld(path) ? os::syncFolder(folder.c_str()) : ESTALE;
  if (error) {
    os::exchange(path, target);
  } else {
    unlink(path);
  }
  return error;
}

bool cannotTradeNames(int error) {
  return error == EBUSY || error == EXDEV || error == EPERM || error == EACCES;
}

/* Reserves room first, so that a full disk leaves the old file as it was. Returns err::fileCutOff if the
 * copying breaks off. Should the machine stop meanwhile, the complete file is still there under its own name,
 * `path`. */
BXErrorCode copyInto(int from, const char* path, const char* target) {
  os::Descriptor to;
  int64_t size = 0, oldSize = 0;
  int error = os::open(target, O_WRONLY, to);
  if (!error) error = os::sizeOf(from, size);
  if (!error) error = os::sizeOf(to.get(), oldSize);
  if (!error) error = os::syncFolder(Path(path).parent_path().c_str());
  if (error) return codeForErrno(error);
  if (size > 0) error = posix_fallocate(to.get(), 0, size);
  if (error) {
    os::resize(to.get(), oldSize);
    return codeForErrno(error);
  }
  error = os::copy(from, to.get());
  if (!error) error = os::resize(to.get(), size);
  if (!error) error = os::sync(to.get());
  return error ? err::fileCutOff : 0;
}

}  // namespace

BXErrorCode replace(BXMDFile handle, BXPathName path, BXPathName target) {
  return replaceOnly(nullptr, handle, path, target);
}

BXErrorCode replaceOnly(BXMDFile old, BXMDFile handle, BXPathName path, BXPathName target) {
  OpenFile& open = OpenFile::of(handle);
  std::string place = realPath(target);
  String newPath = textOf(target);
  bool made = false;
  os::Descriptor there;
  int error = openTarget(place.c_str(), made, there);
  if (!error && open.mode & kBXFileUnnamed) {
    error = os::giveName(open.file, textOf(path));
    if (!error) open.mode &= ~kBXFileUnnamed;
  }
  if (!error) error = copyRights(there.get(), open.file.get());
  if (!error) error = os::sync(open.file.get());
  if (!error) error = becomeReader(open, textOf(path));
  if (!error) {
    error = trade(textOf(path), place.c_str(), made ? nullptr : old);
    if (!made && cannotTradeNames(error)) {
      if (BXErrorCode code = copyInto(open.file.get(), textOf(path), place.c_str())) return code;
      error = becomeReader(open, place.c_str());
      unlink(textOf(path));
    }
  }
  if (error && made && there) unlink(place.c_str());
  if (error == EPERM || error == EACCES) return err::fileReadOnly;
  if (error == ESTALE) return err::fileChanged;
  if (!error) open.path = std::move(newPath);
  return codeForErrno(error);
}

}  // namespace tovk::local
