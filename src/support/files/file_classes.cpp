/*
 * Wraps paths and open files in shared records, so that the last copy of a PathName or File
 * releases the path, and removes or closes the file if it was told to. Destructors drop errors;
 * call Remove or Close directly to see them.
 */
#include "support/files/file_classes.h"

#include "support/files/file.h"
#include "support/files/file_system.h"

namespace tovk {

// With `adopt` the record takes over the caller's path, else it makes its own copy. In both cases
// the destructor releases it.
PathNameRec::PathNameRec(BXPathName path, BXFileSys fileSys, bool removeAtEnd, bool adopt)
    : path(adopt ? path : BXFileSysCopyPathName(fileSys, path)),
      fileSys(orDefault(fileSys)),
      removeAtEnd(removeAtEnd) {}

PathNameRec::~PathNameRec() {
  if (removeAtEnd) ignoreErrors([&] { Remove(); });
  ignoreErrors([&] { BXFileSysReleasePathName(fileSys, path); });
}

BXErrorCode PathNameRec::Remove() {
  if (removed) return 0;
  BXErrorCode code = BXFileSysRemove(fileSys, path);
  // Only success is noted, so the destructor tries again after a failed removal.
  removed = code == 0;
  return code;
}

PathName::PathName(BXPathName path, BXFileSys fileSys, bool removeAtEnd, bool adopt) {
  if (!path) return;
  // If the record cannot be made, no destructor will do what was promised, so the removal and the
  // release of an adopted path happen here. Without `adopt` the path still belongs to the caller.
  const auto undo = onFailure([&] {
    if (removeAtEnd) BXFileSysRemove(fileSys, path);
    if (adopt) BXFileSysReleasePathName(fileSys, path);
  });
  record_ = std::make_shared<PathNameRec>(path, fileSys, removeAtEnd, adopt);
}

PathName::PathName(BXFile file, bool removeAtEnd)
    : PathName(BXFileAcquirePathName(file), BXFileGetFileSys(file), removeAtEnd, true) {}

BXErrorCode PathName::GetNameAsText(BXText text) const {
  return record_ ? BXFileSysGetNameFromPathAsBXText(record_->fileSys, record_->path, text)
                 : err::badParameter;
}

TempPathName::TempPathName(BXFileSys fileSys, const PathName& near)
    : PathName(
          BXFileSysGetTempPathName(fileSys, near.GetFileSys() == orDefault(fileSys) ? near.Get() : nullptr),
          fileSys, true, true) {
  require(Get(), err::noTemporaryName);
}

FileRec::FileRec(BXFile file, bool closeAtEnd) : file(file), path(file), closeAtEnd(closeAtEnd), open(true) {}

FileRec::FileRec(PathName where, uint16_t mode, bool closeAtEnd, bool removeOnClose)
    : path(std::move(where)), closeAtEnd(closeAtEnd), removeOnClose(removeOnClose) {
  require(path.Get());
  raiseIf(BXFileSysOpenFile64(path.GetFileSys(), path.Get(), mode, &file));
  open = true;
}

FileRec::~FileRec() {
  if (closeAtEnd) ignoreErrors([&] { Close(); });
}

BXErrorCode FileRec::Close() {
  if (!open) return 0;
  // Cleared first, so a second Close does nothing even if this one fails. After a failed close the
  // file is not removed.
  open = false;
  if (BXErrorCode code = BXFileClose(file)) return code;
  return removeOnClose && path ? path->Remove() : 0;
}

BXErrorCode FileRec::RenameTo(const PathName& newPath) {
  BXErrorCode code = BXFileRename(file, newPath.Get());
  if (!code) path = newPath;
  return code;
}

File::File(BXFile file, bool closeAtEnd) : record_(std::make_shared<FileRec>(file, closeAtEnd)) {}

File File::Open(const PathName& path, uint16_t mode, bool closeAtEnd, bool removeOnClose) {
  File file;
  file.record_ = std::make_shared<FileRec>(path, mode, closeAtEnd, removeOnClose);
  return file;
}

// If `active` is false, the file's mode is neither changed here nor restored at the end.
BXFileModeScope::BXFileModeScope(BXFile file, bool noWait, bool active)
    : file_(file), active_(active), saved_(active && BXFileSetModeFlag4(file, noWait)) {}

BXFileModeScope::~BXFileModeScope() {
  if (active_) ignoreErrors([&] { BXFileSetModeFlag4(file_, saved_); });
}

}  // namespace tovk
