/*
 * Builds a file under a temporary name and then lets it take the place of a target. The
 * constructor reserves the name and opens the file, and TakePlace replaces the target. Until that
 * succeeds, the destructor deletes the new file. requireWritable separately tests whether a target
 * can be opened for writing; a missing one passes.
 */
#include "support/files/new_file.h"

#include "support/errors.h"
#include "support/files/error_codes.h"
#include "support/files/file.h"
#include "support/files/file_system.h"
#include "support/thread_block.h"

namespace tovk {

void requireWritable(const PathName& target) {
  BXFile file = nullptr;
  const BXErrorCode code = BXFileSysOpenFile64(target.GetFileSys(), target.Get(), kBXFileWrite, &file);
  require(code == 0 || code == err::fileNotFound, code);
  if (file) BXFileClose(file);
}

NewFile::NewFile(PathName target) : target_(std::move(target)) {
  const BXFileSys fileSys = orDefault(target_.GetFileSys());
  if (!procedureOf(fileSys, &BXFileSysRec::replace)) needProcedure(fileSys, &BXFileSysRec::rename);
  BXPathName temporary = BXFileSysGetTempPathName(fileSys, target_.Get());
  // Read before the second attempt below, which may overwrite it.
  const BXErrorCode cause = block().files->temporaryNameError;
  /* A file can be writable in a folder that is not. */
  if (!temporary && cause == err::fileNoAccess) temporary = BXFileSysGetTempPathName(fileSys, nullptr);
  require(temporary, cause ? cause : err::fileError);
  const PathName path(temporary, fileSys, true, true);
  const uint16_t unnamed = fileSys == BXGetDefaultFileSys() ? kBXFileUnnamed : 0;
  raiseIf(
      BXFileSysOpenFile64(fileSys, temporary, kBXFileRead | kBXFileWrite | kBXFileCreate | unnamed, &file_));
  // The destructor does not run if the constructor raises, so removal is left to `path` until the
  // file is open.
  path->removeAtEnd = false;
}

NewFile::~NewFile() {
  if (!file_) return;
  ignoreErrors([&] { (inPlace_ ? BXFileClose : BXFileCloseAndRemove)(file_); });
}

void NewFile::TakePlace(BXFile old) {
  BXErrorCode code = BXFileReplace(file_, target_.Get(), old);
  if (code == err::fileCutOff) BXFileClose(Release()); /* the only complete file */
  raiseIf(code);
  // Set after raiseIf, so that a failed replacement still gets its file deleted.
  inPlace_ = true;
}

}  // namespace tovk
