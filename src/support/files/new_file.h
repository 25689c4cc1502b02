/* A temporary file next to a target, which replaces the target when it is complete. Before that it has no
 * name, if the file system can do so. Until then, and after any failure but err::fileCutOff, the target is
 * untouched. */
#pragma once

#include "support/files/file_classes.h"

namespace tovk {

/* Raises if there is a file that cannot be written, or that is open. NewFile would replace even that one. */
void requireWritable(const PathName& target);

class NewFile : NotCopied {
 public:
  explicit NewFile(PathName target);
  ~NewFile(); /* removes a file that has not replaced its target */

  BXFile Get() const { return file_; }
  /* Moves the file to the target's path, replacing what is there. The file stays open. For `old` see
   * BXFileReplace. */
  void TakePlace(BXFile old = nullptr);
  /* Gives up ownership of the open file. */
  BXFile Release() { return std::exchange(file_, nullptr); }

 private:
  PathName target_;
  BXFile file_ = nullptr;
  bool inPlace_ = false;
};

}  // namespace tovk
