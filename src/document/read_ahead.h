/* Read-ahead for files that arrive in pieces, as in a download. Code calls these functions to request the
 * bytes of an object before using the object. The reader of linearized files, supplied by a higher layer,
 * decides which ranges to fetch. For an ordinary local file these functions do nothing. */
#pragma once

#include <memory>

#include "tovk/pd/types.h"

namespace tovk {

/* The interface of the reader of a linearized file. An error in the hint tables deactivates the reader;
 * file errors are passed to the caller. */
class PDLinFileRec {
 public:
  virtual ~PDLinFileRec() = default;
  virtual bool IsLinearized() const = 0;
  virtual uint64_t GetFirstXrefOffset() = 0;        /* 0: use the startxref at the end of the file */
  virtual bool IsActive() const = 0;                /* false once the hint tables turned out to be unusable */
  virtual int32_t GetNumPages() = 0;                /* -1: not known */
  virtual KelObj GetPageObj(int32_t index) = 0;     /* the null object: not known */
  virtual int32_t GetPageNumOfObj(KelObj page) = 0; /* -1: not known */
  /* The following functions request the bytes of one part of the document. `flags` are those of
   * PDDocReadAhead. */
  virtual void ReadAheadPages(int32_t first, int32_t count) = 0;
  virtual void ReadAhead(uint32_t flags) = 0;
  virtual void ReadAheadEmbeddedFile(KelObj stream) = 0;
  virtual void ReadAheadOutlines() = 0;
  virtual void ReadAheadNamedDests() = 0;
  virtual void ReadAheadInfoDict() = 0;
  virtual void ReadAheadPageOfObj(KelObj obj) = 0;
};

using MakeLinFileRec = std::shared_ptr<PDLinFileRec> (*)(PDDoc doc);
/* Registers the factory of readers, for all threads. The layer that implements them calls this at
 * start-up. */
void setLinearizedReader(MakeLinFileRec make);

/* At open: finds out whether the file is linearized. Returns the offset of its first cross-reference section,
 * or 0. */
uint64_t startReadingAhead(PDDocRec& doc);

/* Whether the document's file is slow, or is delivered in byte ranges on request. */
bool arrivesInPieces(const PDDocRec& doc);
/* Whether the file arrives in pieces and has an active reader. */
bool PDDocCanReadAhead(PDDoc doc);
/* Drops the reader. Called when pages change, since the file's hint tables no longer match. */
void PDDocReleaseLinFileRec(PDDoc doc);

/* These three answer from the hint tables, without reading the page tree. They return -1 or the null
 * object if the answer is not known that way. */
int32_t readAheadPageCount(PDDoc doc);
KelObj readAheadPageObj(PDDoc doc, int32_t index);
int32_t readAheadPageIndex(PDDoc doc, KelObj page);

/* These three request the bytes of the outline, the named destinations and the information dictionary. */
void PDDocReadAheadBookmarks(PDDoc doc);
void PDDocReadAheadDests(PDDoc doc);
void PDDocReadAheadInfoDict(PDDoc doc);
/* Requests the bytes of the page to which `obj` belongs. */
void PDDocReadAheadObject(KelObj obj);

}  // namespace tovk
