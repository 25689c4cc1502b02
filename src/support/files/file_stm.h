/* A file together with a stream over it, for code that hands on both as one. Nothing in the library does. */
#pragma once

#include "support/files/file_classes.h"
#include "support/streams/stream.h"

namespace tovk {

class FileStm {
 public:
  FileStm() = default;
  /* `mode` is kBXFileRead or kBXFileWrite. */
  explicit FileStm(File file, uint16_t mode = kBXFileRead, size_t bufferSize = 0);

  const IOStm& GetStm() const { return stream_; }

 private:
  File file_;
  IOStm stream_; /* destroyed before the file */
};

}  // namespace tovk
