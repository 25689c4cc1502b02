/*
 * Accepts exactly one of the two modes, not a combination, and opens the matching stream on the
 * file's handle.
 */
#include "support/files/file_stm.h"

#include "support/streams/kinds.h"

namespace tovk {

FileStm::FileStm(File file, uint16_t mode, size_t bufferSize) : file_(std::move(file)) {
  require(mode == kBXFileRead || mode == kBXFileWrite);
  stream_ = mode == kBXFileRead ? BXFileReadStmNew(file_.Get(), bufferSize)
                                : BXFileWriteStmNew(file_.Get(), bufferSize);
}

}  // namespace tovk
