/* Shared ownership of files and path names. The last owner closes the file, releases the path, and removes
 * a temporary file. */
#pragma once

#include <memory>

#include "support/memory.h"
#include "tovk/bx.h"

namespace tovk {

struct PathNameRec : BXAlloc, NotCopied {
  PathNameRec(BXPathName path, BXFileSys fileSys, bool removeAtEnd, bool adopt);
  ~PathNameRec();

  /* Deletes the file unless that was done already; a failed removal may be tried again. */
  BXErrorCode Remove();

  BXPathName path;
  BXFileSys fileSys;
  bool removeAtEnd;
  bool removed = false;
};

/* A path name together with its file system; may be empty. */
class PathName {
 public:
  PathName() = default;
  /* With `adopt`, takes ownership of `path`; otherwise copies it. */
  PathName(BXPathName path, BXFileSys fileSys, bool removeAtEnd = false, bool adopt = false);
  explicit PathName(BXFile file, bool removeAtEnd = false);

  BXPathName Get() const { return record_ ? record_->path : nullptr; }
  BXFileSys GetFileSys() const { return record_ ? record_->fileSys : nullptr; }
  BXErrorCode GetNameAsText(BXText text) const;
  PathNameRec* operator->() const { return record_.get(); }
  explicit operator bool() const { return record_ != nullptr; }

 private:
  std::shared_ptr<PathNameRec> record_;
};

/* A new temporary path, in the folder of `near` if that is given. Its file is removed with the last owner. */
class TempPathName : public PathName {
 public:
  explicit TempPathName(BXFileSys fileSys, const PathName& near = {});
};

struct FileRec : BXAlloc, NotCopied {
  FileRec(BXFile file, bool closeAtEnd);
  FileRec(PathName path, uint16_t mode, bool closeAtEnd, bool removeOnClose); /* opens the file, or raises */
  ~FileRec();

  /* Closes the file, also when it returns an error. Call it after writing: the destructor cannot report
   * errors. */
  BXErrorCode Close();
  /* Moves the file, which may be open. Nothing in the library calls it. */
  BXErrorCode RenameTo(const PathName& newPath);

  BXFile file = nullptr;
  PathName path;
  bool closeAtEnd;
  bool removeOnClose = false;
  bool open = false;
};

class File {
 public:
  File() = default;
  File(BXFile file, bool closeAtEnd);
  static File Open(const PathName& path, uint16_t mode, bool closeAtEnd = true, bool removeOnClose = false);

  BXFile Get() const { return record_ && record_->open ? record_->file : nullptr; }
  FileRec* operator->() const { return record_.get(); }
  explicit operator bool() const { return record_ != nullptr; }

 private:
  std::shared_ptr<FileRec> record_;
};

/* Sets or clears the file's kBXFileNoWait mode for the lifetime of this object. */
class BXFileModeScope : NotCopied {
 public:
  BXFileModeScope(BXFile file, bool noWait, bool active = true);
  ~BXFileModeScope();

 private:
  BXFile file_;
  bool active_;
  bool saved_ = false;
};

}  // namespace tovk
