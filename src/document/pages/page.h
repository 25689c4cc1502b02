/* Pages. A PDPage is a handle to a page record, which caches the dictionary, boxes and rotation of a page
 * that is in use or was used recently. All who acquire a page share one record. Once all have released it,
 * the record may be reused for another page. */
#pragma once

#include <memory>

#include "support/memory.h"
#include "tovk/pd/types.h"

struct PDPageRec : tovk::BXAlloc {
  PDDoc doc = nullptr;
  int32_t index = -1; /* -1: the page is gone from its document, or the record is free */
  /* The pages were renumbered, but the file could not be read for this page's index. `checked` finds it
   * later. */
  bool indexIsStale = false;
  KelObj page = {};
  BXFixedRect mediaBox = {};
  BXFixedRect cropBox = {};
  int32_t rotation = 0;        /* in degrees, from 0 to 359 */
  uint64_t boxesReadAt = 0;    /* the document's changeCount when the boxes and the rotation were read */
  int32_t holders = 0;         /* how often the page is acquired */
  uint32_t lastUse = 0;        /* PageCache::useCounter when the page was last acquired */
  uint32_t contentStamp = 0;   /* incremented whenever the contents change */
  uint32_t pendingChanges = 0; /* change flags that are not yet in PageCache::changed */
};

namespace tovk {

struct PageCache {
  Vector<std::unique_ptr<PDPageRec>> records; /* pointers, so that handles stay valid as it grows */
  uint32_t useCounter = 0;
  /* By page index: flags of the changes since PDDocRenumberPageRecords last ran. */
  Map<int32_t, uint32_t> changed;
};

/* Both raise unless `page` belongs to one of the thread's open documents. `checked` returns its record. */
void PDPageCheckValid(PDPage page);
PDPageRec& checked(PDPage page);

/* Holds at most one acquired page, and releases it in the destructor. */
class AcquiredPDPage : NotCopied {
 public:
  AcquiredPDPage() = default;
  AcquiredPDPage(PDDoc doc, int32_t index) { Acquire(doc, index); }
  /* Takes over a page that the caller has acquired; null is allowed. */
  explicit AcquiredPDPage(PDPage acquired) : page_(acquired) {}
  ~AcquiredPDPage() { Release(); }

  PDPage Acquire(PDDoc doc, int32_t index);
  void Release() noexcept;
  operator PDPage() const { return page_; }
  PDPage operator->() const { return page_; }

 private:
  PDPage page_ = nullptr;
};

/* Replaces kPDAllPages in `first` and kPDLastPage in `last` by page indexes, and sets `count` to the
 * document's number of pages. Raises for pages that the document does not have. */
void PDDocCheckPageRange(PDDoc doc, int32_t* first, int32_t* last, int32_t* count);

/* Updates the page indexes of the records after the page tree has changed. The first `unmoved` pages have
 * kept theirs: a client may hold all pages while it adds one after the other. */
void PDDocRenumberPageRecords(PDDoc doc, int32_t unmoved = 0);
/* After the document was reloaded: points each held record to the page that now has its index. */
void PDDocReloadPageRecords(PDDoc doc);
/* Adds flags to the page's entry in PageCache::changed. */
void PDDocNoteChangedPage(PDDoc doc, int32_t index, uint32_t changes);
/* Reads the record's boxes and rotation from the page dictionary. After an error the record keeps the
 * defaults: US Letter, not rotated. */
void PDPageRecordLoadBoxes(PDPageRec& record);
/* Calls PDPageRecordLoadBoxes for every record of the page dictionary `page`. */
void PDDocRefreshPageRecordBoxes(PDDoc doc, KelObj page);
/* Invalidates what is cached about the page's contents and resources. Sends no notification. */
void PDPageContentsChanged(PDPage page);
/* Moves the record's pendingChanges to PageCache::changed. Called before a record is reused or renumbered. */
void PDPageFlushCachedContent(PDPageRec& record);
/* Whether the page's last annotation is a trap network, which has to stay the last one. */
bool PDPageLastAnnotIsTrapNet(PDPage page);
/* Calls `procedure` for each entry in one category of the page's resources. Returns false if `procedure`
 * stopped the enumeration. */
bool PDPageEnumResourcesInternal(PDPage page, BXAtom category, KelObjEnumProc procedure, void* clientData);

/* Frees the records of pages that nobody holds, and returns whether there were any. */
bool PDDocFlushPageCache(PDDoc doc);
/* Frees all records, held or not. Called when the document is destroyed. */
void PDDocFreePageRecords(PDDoc doc);

/* ---- Attributes that a page takes from the nodes above it ---- */

/* Returns the page's entry `key`, or else that of its nearest ancestor, or else the null object. */
KelObj PDPageGetInheritedAttr(KelObj page, BXAtom key);
bool PDPageHasInheritedAttr(KelObj page, BXAtom key);

/* ---- Boxes ---- */

/* The media box of a page that has no usable one: US Letter, in points. */
inline constexpr BXFixedRect letterBox = {0, 792 << 16, 612 << 16, 0};

/* Returns one of the five page boxes as the PDF standard defines it: normalized, inherited or defaulted,
 * and intersected with the media box. */
BXFixedRect pageBox(KelObj page, BXAtom name);

/* Plug-ins reach these through an HFT, so they have C linkage. */
extern "C" {
/* Gets the box that the preferences select as the viewing area (`area` 0) or the clipping area (1). */
void PDPageGetViewBox(PDPage page, int32_t area, BXFixedRect* box);
/* The setter rotates all pages; the getter returns the first page's rotation. */
void PDDocSetRotation(PDDoc doc, int32_t degrees);
int32_t PDDocGetRotation(PDDoc doc);
/* The tab order of the page's annotations (Tabs); BXAtomNull if the page has none. */
BXAtom PDPageGetTabOrder(PDPage page);
void PDPageSetTabOrder(PDPage page, BXAtom order);
}

}  // namespace tovk
