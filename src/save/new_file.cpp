/*
 * Creates a temporary file for a target path, opens it for reading and writing, and replaces the
 * target with it on request; the destructor closes it, and removes it unless it took its place.
 */
#include "save/new_file.h"

#include "support/errors.h"
#include "support/files/error_codes.h"
#include "support/files/file.h"
#include "support/files/file_system.h"
#include "support/thread_block.h"

namespace tovk {

NewFile::NewFile(PathName target) : target_(std::move(target)) {
  BXPathName temporary = BXFileSysGetTempPathName(target_.GetFileSys(), target_.Get());
  const BXErrorCode cause = block().files->temporaryNameError;
  require(temporary, cause ? cause : err::fileError);
  PathName path(temporary, target_.GetFileSys(), false, true);
  BXErrorCode code =
      BXFileSysOpenFile64(path.GetFileSys(), path.Get(), kBXFileRead | kBXFileWrite | kBXFileCreate, &file_);
  require(!code, code);
}

NewFile::~NewFile() {
  // Null after Release(), when closing is up to the new holder.
  if (!file_) return;
  ignoreErrors([&] { inPlace_ ? BXFileClose(file_) : BXFileCloseAndRemove(file_); });
}

void NewFile::TakePlace() {
  BXErrorCode code = BXFileReplace(file_, target_.Get());
  require(!code, code);
  // Set only after the replacement succeeded: after a failure the destructor still removes the
  // temporary file.
  inPlace_ = true;
}

}  // namespace tovk
