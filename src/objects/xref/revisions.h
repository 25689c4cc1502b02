/* The revisions of a file: every update that was appended to it ends in "%%EOF" and has a cross-reference
 * section of its own. (KelDocEnumEOFs lists them.) */
#pragma once

#include "objects/xref/open.h"

namespace tovk {

/* See tovk/kel.h. C linkage: plug-ins call it through an HFT. */
extern "C" void KelDocGetRevisionChanges(KelDoc doc, KelRevisionChanges* changes);

/* The end of a file that was cut off. Unless commit() is called, the destructor puts the file and the
 * document's cross-reference sections back as they were. */
class KelRevisionCut : public BXAlloc, NotCopied {
 public:
  KelRevisionCut(KelDoc doc, BXFile file, uint64_t position) : doc_(doc), file_(file), position_(position) {}
  ~KelRevisionCut();

  /* Cuts the file, and makes `kept` the document's newest section. */
  void cut(KelXRefSection* kept);
  void commit() { tail_ = File(); }

 private:
  void restore();

  KelDoc doc_;
  BXFile file_;
  uint64_t position_;                /* the file offset of the cut */
  File tail_;                        /* a temporary file with the bytes that were cut off */
  KelXRefSection* newest_ = nullptr; /* the document's newest section before the cut */
  decltype(KelDocument::sections) sections_;
  decltype(KelDocument::eofRecords) eofRecords_;
};

/* Cuts the last `count` revisions off `file`, which holds the document's bytes, so that a save can replace
 * them. Their objects are first copied to memory or to the temporary storage. Returns null, and changes
 * nothing, when `count` is 0 or the file has too few revisions. */
std::unique_ptr<KelRevisionCut> KelDocDropRevisions(KelDoc doc, BXFile file, uint32_t count);

/* The header of an update file. */
inline constexpr std::string_view kelUpdateHeader = "%PDFUpdate-1.6";
/* The length of its UpdateID in bytes: half of a changing ID, which must still differ from all others. */
inline constexpr size_t kelUpdateIDSize = 8;
/* Merges an update file, whose objects take the place of the document's. The key of an
 * encrypted document must be set. False when the stream is no update file. */
BXBool KelDocReadUpdateFile(KelDoc doc, BXStm update);

}  // namespace tovk
