/* Pages. A PDPage is a handle on a page record, which the document keeps for a page that is in use or was
 * lately: its dictionary, its boxes and its rotation. Holders of one page share one record; a record that
 * nobody holds is used again for another page. */
#pragma once

#include <memory>

#include "support/memory.h"
#include "tovk/pd/types.h"

struct PDPageRec : tovk::BXAlloc {
  PDDoc doc = nullptr;
  int32_t index = -1; /* -1: the page is gone from its document, or the record is free */
  KelObj page = {};
  BXFixedRect mediaBox = {};
  BXFixedRect cropBox = {};
  int32_t rotation = 0;
  int32_t holders = 0;
  uint32_t lastUse = 0;
  uint32_t contentStamp = 0; /* raised whenever the contents change */
  uint32_t pendingChanges = 0;
};

namespace tovk {

struct PageCache {
  Vector<std::unique_ptr<PDPageRec>> records; /* a handle stays where it is while the list grows */
  uint32_t useCounter = 0;
  Map<int32_t, uint32_t> changed; /* by page: what changed since the pages were last numbered */
};

/* Raises unless it is a page of one of the thread's open documents. */
void PDPageCheckValid(PDPage page);
PDPageRec& checked(PDPage page);

/* Holds at most one page. */
class AcquiredPDPage {
 public:
  AcquiredPDPage() = default;
  AcquiredPDPage(PDDoc doc, int32_t index) { Acquire(doc, index); }
  ~AcquiredPDPage() { Release(); }
  AcquiredPDPage(const AcquiredPDPage&) = delete;
  AcquiredPDPage& operator=(const AcquiredPDPage&) = delete;

  PDPage Acquire(PDDoc doc, int32_t index);
  void Release() noexcept;
  operator PDPage() const { return page_; }

 private:
  PDPage page_ = nullptr;
};

/* Resolves kPDLastPage and kPDAllPages, and raises for pages that the document does not have. */
void PDDocCheckPageRange(PDDoc doc, int32_t* first, int32_t* last, int32_t* count);

/* After the page tree changed: every record looks up where its page stands now. */
void PDDocRenumberPageRecords(PDDoc doc);
/* After the document was read again: pages that somebody holds are those that stand in their places now. */
void PDDocReloadPageRecords(PDDoc doc);
void PDDocNoteChangedPage(PDDoc doc, int32_t index, uint32_t changes);
void PDPageRecordLoadBoxes(PDPageRec& record);
void PDDocRefreshPageRecordBoxes(PDDoc doc, KelObj page);
void PDPageContentsChanged(PDPage page);
void PDPageFlushCachedContent(PDPageRec& record);
bool PDPageLastAnnotIsTrapNet(PDPage page);
/* The entries of one category of a page's resources; false when the procedure stopped it. */
bool PDPageEnumResourcesInternal(PDPage page, BXAtom category, KelObjEnumProc procedure, void* clientData);

/* Frees the records of pages that nobody holds, and returns whether there were any. */
bool PDDocFlushPageCache(PDDoc doc);
void PDDocFreePageRecords(PDDoc doc);

/* ---- Attributes that a page takes from the nodes above it ---- */

KelObj PDPageGetInheritedAttr(KelObj page, BXAtom key); /* the null object when nobody has it */
bool PDPageHasInheritedAttr(KelObj page, BXAtom key);

/* ---- Boxes ---- */

/* One of the five boxes as the PDF standard has it: normalized, inherited or defaulted, and cut to the media
 * box. */
BXFixedRect pageBox(KelObj page, BXAtom name);

/* Plug-ins reach these through a table, so they have C linkage. */
extern "C" {
/* The viewing area (0) or the clipping area (1), as the preferences choose them. */
void PDPageGetViewBox(PDPage page, int32_t area, BXFixedRect* box);
/* The setter rotates all pages; the getter returns the first page's rotation. */
void PDDocSetRotation(PDDoc doc, int32_t degrees);
int32_t PDDocGetRotation(PDDoc doc);
/* How the tab key goes through a page's annotations; BXAtomNull when the page does not say. */
BXAtom PDPageGetTabOrder(PDPage page);
void PDPageSetTabOrder(PDPage page, BXAtom order);
}

}  // namespace tovk
