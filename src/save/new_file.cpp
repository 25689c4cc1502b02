#include "save/new_file.h"

#include "support/errors.h"
#include "support/files/file.h"

namespace tovk {

NewFile::NewFile(PathName target) : target_(std::move(target)) {
  PathName path(BXFileSysGetTempPathName(target_.GetFileSys(), target_.Get()), target_.GetFileSys(), false,
                true);
  BXErrorCode code =
      BXFileSysOpenFile64(path.GetFileSys(), path.Get(), kBXFileRead | kBXFileWrite | kBXFileCreate, &file_);
  require(!code, code);
}

NewFile::~NewFile() {
  if (!file_) return;
  ignoreErrors([&] { inPlace_ ? BXFileClose(file_) : BXFileCloseAndRemove(file_); });
}

void NewFile::TakePlace() {
  BXErrorCode code = BXFileReplace(file_, target_.Get());
  require(!code, code);
  inPlace_ = true;
}

}  // namespace tovk
