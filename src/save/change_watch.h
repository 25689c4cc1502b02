/* Changes of a document while it is being saved. */
#pragma once

#include "document/document.h"
#include "objects/document.h"

namespace tovk {

/* Notices when a client's procedure changes the document. It may read the document, but the file would get
 * only half of a change. */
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

/* What changes in the scope does not make the document count as modified. A save sets the modification date,
 * say, but if it then fails or writes a copy, the document has no more unsaved changes than before. */
class UncountedChanges : NotCopied {
 public:
  explicit UncountedChanges(PDDocRec& doc)
      : doc_(doc), wasChanged_(doc.kel->changed), wasSaved_(doc.kel->changeCount == doc.savedChanges) {}
  ~UncountedChanges() {
    doc_.kel->changed = wasChanged_;
    if (wasSaved_) doc_.savedChanges = doc_.kel->changeCount;
  }

 private:
  PDDocRec& doc_;
  const bool wasChanged_, wasSaved_;
};

}  // namespace tovk
