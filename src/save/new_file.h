/* A file that is written beside another one, and takes its place when it is complete. Until then, and after
 * every failure, the other one is as it was. */
#pragma once

#include "support/files/file_classes.h"

namespace tovk {

class NewFile {
 public:
  explicit NewFile(PathName target);
  ~NewFile(); /* a file that never took its place is removed */
  NewFile(const NewFile&) = delete;
  NewFile& operator=(const NewFile&) = delete;

  BXFile Get() const { return file_; }
  void TakePlace();
  /* Leaves the file open, for whoever goes on with it. */
  BXFile Release() { return std::exchange(file_, nullptr); }

 private:
  PathName target_;
  BXFile file_ = nullptr;
  bool inPlace_ = false;
};

}  // namespace tovk
