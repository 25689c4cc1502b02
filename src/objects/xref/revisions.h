/* The revisions of a file: every update that was appended to it ends in "%%EOF" and has a cross-reference
 * section of its own. (KelDocEnumEOFs lists them.) */
#pragma once

#include "objects/xref/open.h"

namespace tovk {

struct KelObjIDItem {
  uint32_t number;
  uint16_t generation;
};

/* The arrays belong to the caller (BXfree); an empty list is null. */
struct KelRevisionChanges {
  uint64_t revisionEnd; /* input: the file offset where the revision ends, as KelDocEnumEOFs reports it */
  KelObjIDItem* added;
  uint32_t addedCount;
  KelObjIDItem* changed;
  uint32_t changedCount;
  KelObjIDItem* removed;
  uint32_t removedCount;
};

/* Lists the objects that were added, changed and freed since the revision that ends at
 * `changes->revisionEnd`. Unsaved changes count too. */
void KelDocGetRevisionChanges(KelDoc doc, KelRevisionChanges* changes);

/* Cuts the last `count` revisions off a document's file, so that a save can replace them. Their objects
 * are first copied to memory or to the temporary storage. Unless commit() is called, the destructor puts
 * the file and the document back as they were. */
class KelRevisionCut {
 public:
  KelRevisionCut(KelDoc doc, BXFile file, uint32_t count);
  ~KelRevisionCut();
  KelRevisionCut(const KelRevisionCut&) = delete;
  KelRevisionCut& operator=(const KelRevisionCut&) = delete;

  /* False: the file has too few revisions, and nothing was cut. */
  bool done() const { return section_ != nullptr; }
  void commit() { section_ = nullptr; }

 private:
  void bringToMemory(KelXRefSection* section);
  void cut();
  void restore();

  KelDoc doc_;
  BXFile file_;
  KelXRefSection* section_ = nullptr; /* the newest section that remains after the cut */
  KelXRefSection* newest_ = nullptr;
  uint64_t position_ = 0; /* the file offset of the cut */
  File tail_;             /* a temporary file with the bytes that were cut off */
  decltype(KelDocument::sections) sections_;
  decltype(KelDocument::eofRecords) eofRecords_;
};

/* Merges an update file ("%PDFUpdate-1.6"), whose objects take the place of the document's. The key of an
 * encrypted document must be set. False when the stream is no update file. */
BXBool KelDocReadUpdateFile(KelDoc doc, BXStm update);

}  // namespace tovk
