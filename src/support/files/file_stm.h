#pragma once

#include "support/files/file_classes.h"
#include "support/streams/stream.h"

namespace tovk {

/* A file and a stream over it, for reading (mode 1) or writing (mode 2). */
class FileStm {
 public:
  FileStm() = default;
  explicit FileStm(File file, uint16_t mode = kBXFileRead, size_t bufferSize = 0);

  const IOStm& GetStm() const { return stream_; }

 private:
  File file_;
  IOStm stream_; /* destroyed before the file */
};

}  // namespace tovk
