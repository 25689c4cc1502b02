/* Recognizes the file that a document was read from. Another program may write into a file while it is open,
 * and what a document then reads from it is not what it had: a save must not take that for the document. */
#pragma once

#include "support/memory.h"
#include "tovk/bx.h"

namespace tovk {

class FileMark {
 public:
  FileMark() = default;
  /* Remembers the file's length and its last bytes, where a PDF file says where everything is. A file that is
   * slow or arrives in pieces is known by its length alone. */
  explicit FileMark(BXFile file);

  /* Whether the file still has what it had. It may have grown. */
  bool isIn(BXFile file) const;
  /* Whether the file has neither changed nor grown. */
  bool fits(BXFile file) const;
  uint64_t length() const { return static_cast<uint64_t>(length_); }

 private:
  String endIn(BXFile file) const;

  int64_t length_ = 0;
  String end_;
};

}  // namespace tovk
