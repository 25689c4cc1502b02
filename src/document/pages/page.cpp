/*
 * Keeps the records behind page handles. An acquisition finds the page's dictionary in the tree,
 * shares the record that already has it or fills another, and counts a holder; a release only
 * lowers the counts, so the record stays as a cache until it is flushed, recycled or renumbered
 * away. After the page tree changes, the records must be renumbered, and an index that cannot be
 * found at that moment is marked stale and looked up at the next use.
 */
#include "document/pages/page.h"

#include <algorithm>

#include "document/document.h"
#include "document/globals.h"
#include "document/pages/page_tree.h"
#include "document/read_ahead.h"
#include "objects/document.h"
#include "objects/entries.h"
#include "objects/walks/guarded_walks.h"
#include "support/notifications.h"

namespace tovk {
namespace {

constexpr size_t idleRecords = 16; /* below this many page records, none is recycled */

/* Returns `page` if it is a record of one of the thread's documents, else null. */
PDPageRec* findRecord(PDPage page) {
  // The handle is compared by address and not dereferenced, so a value that is no record gives
  // null.
  PDGlobals* state = PDGetGlobals();
  if (!page || !state) return nullptr;
  for (PDDoc doc : state->documents) {
    for (const auto& record : doc->pages.records) {
      if (record.get() == page) return page;
    }
  }
  return nullptr;
}

void PDPageRecordPurgeResCache(const PDPageRec& record) {
  if (globals().purgeResources) globals().purgeResources(record.doc->kel);
}

// An index of -1 marks the record as free. pendingChanges stays, but the index it belongs to is
// lost, so flush first what has to be kept.
void freeRecord(PDPageRec& record) {
  record.index = -1;
  record.indexIsStale = false;
  record.page = {};
}

/* Finds the page's index after a change of the page tree. Frees the record if the page is gone. Raises if the
 * file cannot be read; the index then stays stale. */
void updateIndex(PDPageRec& record) {
  record.indexIsStale = true;
  const int32_t index = PDPageNumFromKelObj(record.page);
  if (index < 0) return freeRecord(record);
  record.index = index;
  record.indexIsStale = false;
}

/* Returns a record for a newly acquired page: a free one, a new one if there are few, else the least
 * recently used one that nobody holds. */
PDPageRec& recordToUse(PDDocRec& doc) {
  auto& records = doc.pages.records;
  PDPageRec* oldest = nullptr;
  for (const auto& record : records) {
    // Holders are tested first: a held record whose page was deleted also has index -1, but its
    // handle is still in use.
    if (record->holders > 0) continue;
    if (record->index < 0) return *record;
    if (!oldest || record->lastUse < oldest->lastUse) oldest = record.get();
  }
  // With 15 records, all in use for pages, a 16th is made. With 16, the unheld one with the lowest
  // lastUse is recycled; if all are held, a 17th is made.
  if (!oldest || records.size() < idleRecords) {
    records.push_back(std::make_unique<PDPageRec>());
    records.back()->doc = &doc;
    return *records.back();
  }
  PDPageFlushCachedContent(*oldest);
  freeRecord(*oldest);
  return *oldest;
}

/* Raises "Bytes not ready." for a page that has not arrived. Nothing is cached then, so the caller can
 * retry. */
PDPage acquire(PDDocRec& doc, int32_t index) {
  // Lets errors in reading the boxes reach the caller while the document is still arriving.
  // PDPageRecordLoadBoxes would otherwise settle for the default boxes.
  RaiseOriginalErrors scope(arrivesInPieces(doc));
  require(index >= 0 && index < PDDocGetNumPages(&doc));
  PDDocReadAheadPages(&doc, index, 1);
  KelObj page = PDDocGetPageObjByNumInternal(doc.pagesRoot, index);
  PDPageRec* record = nullptr;
  for (const auto& known : doc.pages.records) {
    // A stale index has to be found anew before it is compared. Index and dictionary must both
    // match, so a dictionary that the tree lists at two indexes gets a record for each.
    if (known->indexIsStale && KelObjEqual(known->page, page)) updateIndex(*known);
    if (known->index == index && KelObjEqual(known->page, page)) record = known.get();
  }
  const bool isNew = !record;
  if (isNew) record = &recordToUse(doc);
  ++record->holders; /* before loading: a low-memory purge frees unheld records */
  if (isNew) {
    record->index = index;
    record->page = page;
    record->contentStamp = 0;
    record->pendingChanges = 0;
  }
  if (isNew || record->boxesReadAt != doc.kel->changeCount) {
    // A failure takes back the holder counted above. A known record stays as it is for its other
    // holders; only a new one is freed.
    if (BXErrorCode code = attempt([&] { PDPageRecordLoadBoxes(*record); })) {
      --record->holders;
      if (isNew) freeRecord(*record);
      BXRaise(code);
    }
  }
  record->lastUse = ++doc.pages.useCounter;
  // Each acquisition also holds the document. This comes after all that can fail above, so the
  // error path has no reference to give back.
  PDDocAddRef(&doc);
  return record;
}

void release(PDPage page) {
  // Not `checked`, which raises for a page that was deleted while held: its holder must still be
  // able to release it.
  PDPageRec* record = findRecord(page);
  require(record);
  require(record->holders > 0, err::notLocked);
  --record->holders;
  PDDocDropRef(record->doc);
}

}  // namespace

void PDPageCheckValid(PDPage page) { checked(page); }

PDPageRec& checked(PDPage page) {
  PDPageRec* record = findRecord(page);
  if (record && record->indexIsStale) updateIndex(*record);
  require(record && record->index >= 0);
  return *record;
}

PDPage AcquiredPDPage::Acquire(PDDoc doc, int32_t index) {
  Release();
  return page_ = PDDocAcquirePage(doc, index);
}

void AcquiredPDPage::Release() noexcept {
  // The member is cleared before the release, so a second call does nothing. Errors are dropped
  // because the destructor comes through here.
  if (PDPage page = std::exchange(page_, nullptr)) ignoreErrors([&] { release(page); });
}

void PDDocCheckPageRange(PDDoc doc, int32_t* first, int32_t* last, int32_t* count) {
  *count = PDDocGetNumPages(doc);
  // kPDAllPages overrides whatever `last` holds: 10 pages give 0 to 9. Without pages `last`
  // becomes -1 and the check below raises.
  if (*first == kPDAllPages) {
    *first = 0;
    *last = *count - 1;
  }
  if (*last == kPDLastPage) *last = *count - 1;
  require(*first >= 0 && *first <= *last && *last < *count);
}

void PDPageRecordLoadBoxes(PDPageRec& record) {
  // The defaults come first, so what has not been read when an error ends the reading keeps them.
  record.mediaBox = record.cropBox = letterBox;
  record.rotation = 0;
  const BXErrorCode code = unlessDamaged([&] {
    record.mediaBox = pageBox(record.page, atoms::MediaBox);
    record.cropBox = pageBox(record.page, atoms::CropBox);
    KelObj rotate = PDPageGetInheritedAttr(record.page, atoms::Rotate);
    if (isInteger(rotate)) {
      // The remainder of a negative number is negative in C++, hence the second step: -90 gives
      // 270, and 450 gives 90.
      record.rotation = static_cast<int32_t>((KelInteger64Value(rotate) % 360 + 360) % 360);
    }
  });
  // Raising here leaves boxesReadAt as it was, so the boxes do not count as read. Otherwise the
  // defaults stand until the document changes again.
  if (code && PDGetRaiseOriginalErrors()) BXRaise(code);
  record.boxesReadAt = record.doc->kel->changeCount;
}

void PDDocRefreshPageRecordBoxes(PDDoc doc, KelObj page) {
  for (const auto& record : checked(doc).pages.records) {
    if (record->index >= 0 && sameObject(record->page, page)) PDPageRecordLoadBoxes(*record);
  }
}

void PDDocRenumberPageRecords(PDDoc doc, int32_t unmoved) {
  for (const auto& record : checked(doc).pages.records) {
    if (record->index < 0) continue;
    PDPageFlushCachedContent(*record);
    // With `unmoved` 5, a held record of page 3 keeps its index and one of page 7 is looked up. If
    // that fails, the index stays stale and `checked` tries again.
    if (record->holders == 0)
      freeRecord(*record);
    else if (record->index >= unmoved)
      ignoreErrors([&] { updateIndex(*record); });
  }
  // The keys are page numbers from before the change, so the flags just flushed go too.
  doc->pages.changed.clear();
}

void PDDocReloadPageRecords(PDDoc doc) {
  for (const auto& record : checked(doc).pages.records) {
    // Only the index carries over to the reloaded document. It is put back once the page is found;
    // if there is none, the record stays free and `checked` raises for its holders.
    const int32_t index = record->index;
    freeRecord(*record);
    record->pendingChanges = 0;
    if (index < 0 || record->holders == 0) continue;
    ignoreErrors([&] {
      record->page = PDPageTreeFindPageObj(doc->pagesRoot, index);
      record->index = index;
      ++record->contentStamp;
      PDPageRecordLoadBoxes(*record);
    });
  }
  doc->pages.changed.clear();
}

void PDDocNoteChangedPage(PDDoc doc, int32_t index, uint32_t changes) {
  // The test keeps the map from gaining an entry without flags. Flags add up: 1 and then 4 give 5.
  if (changes) doc->pages.changed[index] |= changes;
}

void PDPageFlushCachedContent(PDPageRec& record) {
  PDDocNoteChangedPage(record.doc, record.index, std::exchange(record.pendingChanges, 0));
}

bool PDDocFlushPageCache(PDDoc doc) {
  bool any = false;
  for (const auto& record : doc->pages.records) {
    if (record->index < 0 || record->holders > 0) continue;
    PDPageFlushCachedContent(*record);
    // The record stays in the list, where recordToUse takes a free one before it makes or recycles
    // any.
    freeRecord(*record);
    any = true;
  }
  return any;
}

void PDDocFreePageRecords(PDDoc doc) { doc->pages.records.clear(); }

void PDPageContentsChanged(PDPage page) {
  PDPageRec& record = checked(page);
  PDPageFlushCachedContent(record);
  ++record.contentStamp;
  PDPageRecordLoadBoxes(record);
  PDPageRecordPurgeResCache(record);
}

bool PDPageLastAnnotIsTrapNet(PDPage page) {
  const KelObj annots = arrayOf(checked(page).page, atoms::Annots);
  const int32_t count = lengthOf(annots);
  return count > 0 && nameOf(KelArrayGet(annots, count - 1), atoms::Subtype) == atoms::TrapNet;
}

bool PDPageEnumResourcesInternal(PDPage page, BXAtom category, KelObjEnumProc procedure, void* clientData) {
  KelObj resources = PDPageGetKelResources(page);
  if (!isDict(resources)) return true;
  KelObj entries = KelDictGet(resources, category);
  return !isDict(entries) || KelObjEnum(entries, procedure, clientData);
}

KelObj PDPageGetInheritedAttr(KelObj page, BXAtom key) { return KelDictGetInherited(page, key); }

bool PDPageHasInheritedAttr(KelObj page, BXAtom key) { return !isNull(PDPageGetInheritedAttr(page, key)); }

}  // namespace tovk

using namespace tovk;

int32_t PDDocGetNumPages(PDDoc doc) {
  return edge([&] {
    PDDocRec& it = checked(doc);
    // Negative means not yet counted. The tree is counted only if reading ahead gives no number
    // either.
    if (it.pageCount < 0) it.pageCount = readAheadPageCount(doc);
    if (it.pageCount < 0) it.pageCount = PDPageTreeCountWithRepair(it.pagesRoot);
    return it.pageCount;
  });
}

PDPage PDDocAcquirePage(PDDoc doc, int32_t index) {
  return edge([&] { return acquire(checked(doc), index); });
}

PDPage PDPageAcquirePage(PDPage page) {
  return edge([&] {
    PDPageRec& record = checked(page);
    PDDocAddRef(record.doc);
    ++record.holders;
    return page;
  });
}

void PDPageRelease(PDPage page) {
  edge([&] {
    if (page) release(page);
  });
}

PDDoc PDPageGetDoc(PDPage page) {
  return edge([&] { return checked(page).doc; });
}

int32_t PDPageGetNumber(PDPage page) {
  return edge([&] { return checked(page).index; });
}

KelObj PDPageGetKelObj(PDPage page) {
  return edge([&] { return checked(page).page; });
}

KelObj PDPageGetKelResources(PDPage page) {
  return edge([&] { return PDPageGetInheritedAttr(checked(page).page, atoms::Resources); });
}

KelObj PDDocGetPageObjByNum(PDDoc doc, int32_t index) {
  return edge([&] { return PDPageTreeFindPageObj(checked(doc).pagesRoot, index); });
}

int32_t PDPageNumFromKelObj(KelObj page) {
  return edge([&] {
    // An error that unlessDamaged absorbs leaves -1, the same answer as for a page that is not in
    // the tree. updateIndex then frees the record.
    int32_t index = -1;
    unlessDamaged([&] { index = PDPageNumFromKelObjInternal(page); });
    return index;
  });
}

void PDPageNotifyContentsDidChange(PDPage page) { PDPageNotifyContentsDidChangeEx(page, true); }

void PDPageNotifyContentsDidChangeEx(PDPage page, BXBool invalidateViews) {
  edge([&] {
    // The caches are renewed first, so that whoever is notified finds the new state.
    PDPageContentsChanged(page);
    BXNotifyPageContentsDidChange(page);
    BXNotifyPageContentsDidChangeEx(page, invalidateViews);
  });
}

void PDPageEmitPSOrient(PDPage) {}
void PDPageMakeSeparations(PDPage) {}
