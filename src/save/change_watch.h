/* Notices when a client's procedure changes a document that is being saved. It may read the document, but the
 * file would get only half of a change. */
#pragma once

#include "objects/document.h"

namespace tovk {

class ChangeWatch {
 public:
  explicit ChangeWatch(KelDoc doc) : doc_(doc), changeCount_(doc->changeCount), stamp_(KelDocTouch(doc)) {}

  /* Raises objectRefuses if an object has changed since the watch began. */
  void check() const;

 private:
  KelDoc doc_;
  uint64_t changeCount_;
  uint32_t stamp_;
};

}  // namespace tovk
