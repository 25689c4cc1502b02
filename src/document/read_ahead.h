/* Documents whose files arrive in pieces: before a layer touches something, it asks for the bytes here. What
 * to ask for is planned by the reader of linearized files, which the layer above supplies. On an ordinary
 * local file all of this does nothing. */
#pragma once

#include <memory>

#include "tovk/pd/types.h"

namespace tovk {

/* What the reader of a linearized file knows and can fetch. Its errors about the hints switch it off; those
 * of the file pass to the caller. */
class PDLinFileRec {
 public:
  virtual ~PDLinFileRec() = default;
  virtual bool IsLinearized() const = 0;
  virtual uint64_t GetFirstXrefOffset() = 0; /* 0: read the file from its end */
  virtual bool IsActive() const = 0;
  virtual int32_t GetNumPages() = 0;                /* -1: not known */
  virtual KelObj GetPageObj(int32_t index) = 0;     /* the null object: not known */
  virtual int32_t GetPageNumOfObj(KelObj page) = 0; /* -1: not known */
  virtual void ReadAheadPages(int32_t first, int32_t count) = 0;
  virtual void ReadAhead(uint32_t flags) = 0;
  virtual void ReadAheadEmbeddedFile(KelObj stream) = 0;
  virtual void ReadAheadOutlines() = 0;
  virtual void ReadAheadNamedDests() = 0;
  virtual void ReadAheadInfoDict() = 0;
  virtual void ReadAheadPageOfObj(KelObj obj) = 0;
};

using MakeLinFileRec = std::shared_ptr<PDLinFileRec> (*)(PDDoc doc);
void setLinearizedReader(MakeLinFileRec make); /* for all threads, at the start of the layer that has it */

/* At open: finds out whether the file is linearized. Returns the offset of its first cross-reference section,
 * or 0. */
uint64_t startReadingAhead(PDDocRec& doc);

bool arrivesInPieces(const PDDocRec& doc);
bool PDDocCanReadAhead(PDDoc doc);
/* After the pages changed the file's hints no longer fit. */
void PDDocReleaseLinFileRec(PDDoc doc);

int32_t readAheadPageCount(PDDoc doc);
KelObj readAheadPageObj(PDDoc doc, int32_t index);
int32_t readAheadPageIndex(PDDoc doc, KelObj page);
void PDDocReadAheadBookmarks(PDDoc doc);
void PDDocReadAheadDests(PDDoc doc);
void PDDocReadAheadInfoDict(PDDoc doc);
void PDDocReadAheadObject(KelObj obj);

}  // namespace tovk
