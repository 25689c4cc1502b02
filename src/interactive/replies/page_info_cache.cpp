/*
 * Builds reply indexes on demand, keeps them per document and updates them from notifications.
 * AcquireInfo builds an index and notes the page of each recorded annotation; annotDidChange uses
 * that note to find the index to update. Listeners for added and removed annotations call
 * InsertAnnot and RemoveAnnot, while those for page changes and saves drop indexes that no longer
 * apply.
 */
#include "interactive/replies/page_info_cache.h"

#include "interactive/annotations/annotation.h"
#include "interactive/annotations/sequence_marker.h"

namespace tovk {
namespace {

CPDPageAnnotInfoCache& cacheOf(PDDoc doc) { return documentPart<CPDPageAnnotInfoCache>(checked(doc)); }

uint64_t identityOf(PDPage page) { return KelObjIdentity(PDPageGetKelObj(page)); }

// Must accept the same annotations as the constructor of CPDPageAnnotInfo.
bool isIndexed(PDAnnot annot) { return isDict(annot) && !PDAnnotIsPopupWithParent(annot); }

void pageWillAddAnnot(PDPage page, int32_t, PDAnnot annot, void*) {
  // The index must exist before the annotation joins the page. Built afterwards, it would find two
  // annotations with one name and rename one, instead of letting the newcomer replace the former
  // owner.
  if (isIndexed(annot) && (KelDictKnown(annot, atoms::NM) || KelDictKnown(annot, atoms::IRT)))
    CPDPageAnnotInfoCache::AcquireInfo(page);
}

void pageDidAddAnnot(PDPage page, PDAnnot annot, BXErrorCode error, void*) {
  CPDPageAnnotInfoCache& cache = cacheOf(PDPageGetDoc(page));
  const auto info = cache.find(identityOf(page));
  if (error || !info || !isIndexed(annot)) return;
  // Must precede InsertAnnot, whose own notifications reach annotDidChange and are looked up here.
  cache.pageOfAnnot[KelObjIdentity(annot)] = identityOf(page);
  info->InsertAnnot(annot);
}

void pageWillRemoveAnnot(PDPage page, int32_t index, void*) {
  // Builds the index even if there was none, so that the replies to the annotation are known and
  // can wait for its name. The temporary pointer keeps the index alive during the nested
  // notifications.
  CPDPageAnnotInfoCache::AcquireInfo(page)->RemoveAnnot(PDPageGetAnnot(page, index));
}

/* Updates the page's reply index (page_info.h). The index still has the annotation's old name and parent,
 * so it needs no will-change notification. */
void annotDidChange(PDAnnot annot, BXAtom key, BXErrorCode, void*) {
  // These are the entries that a record copies or links by.
  if (key != atoms::IRT && key != atoms::NM && key != atoms::CreationDate) return;
  const CPDPageAnnotInfoCache& cache = cacheOf(PDDocFromKelDoc(KelObjGetDoc(annot)));
  const auto page = cache.pageOfAnnot.find(KelObjIdentity(annot));
  if (page == cache.pageOfAnnot.end()) return;
  const auto info = cache.find(page->second);
  // pageOfAnnot keeps annotations that have left the page, so the index itself must confirm this
  // one.
  if (info && info->ContainsAnnot(annot)) info->InsertAnnot(annot);
}

// Runs before the deletion, while the page numbers still lead to the doomed pages.
void docWillDeletePages(PDDoc doc, int32_t first, int32_t last, void*) {
  CPDPageAnnotInfoCache::InvalidatePages(doc, first, last);
}

void docDidChangePages(PDDoc doc, PDPagesChange change, int32_t first, int32_t last, BXErrorCode, void*) {
  if (change == kPDPagesReplaced) CPDPageAnnotInfoCache::InvalidatePages(doc, first, last);
}

void docWillSave(PDDoc doc, void*) { cacheOf(doc).fileBeforeSave = PDDocGetFile(doc); }

/* Drops the document's reply indexes and sequence-marker forms if the save gave the document a new file. A
 * save to the same file keeps the indexes, so that replies whose parent has not been added yet can still
 * be linked later. */
void docDidSave(PDDoc doc, BXErrorCode, void*) {
  // The file decides, not the error code: a failed save that left the file unchanged keeps the
  // indexes.
  if (cacheOf(doc).fileBeforeSave == PDDocGetFile(doc)) return;
  dropDocumentPart<CPDPageAnnotInfoCache>(checked(doc));
  PDAnnotMarkerCacheFlush(doc);
}

/* Listener priorities. Clients listen at 0, so they see the old index in a will-change notification and
 * the updated one in a did-change notification. */
constexpr int32_t beforeClients = -2000;
constexpr int32_t afterClients = 2000;

// Registering and unregistering share this list, so they cannot drift apart. The typed braces let
// the compiler check each signature before the cast to BXProcedure hides it.
template <class Visit>
void forEachListener(Visit visit) {
  visit(kBXNotifyPageWillAddAnnot, BXNotifyPageWillAddAnnotProc{pageWillAddAnnot}, afterClients);
  visit(kBXNotifyPageDidAddAnnot, BXNotifyPageDidAddAnnotProc{pageDidAddAnnot}, beforeClients);
  visit(kBXNotifyPageWillRemoveAnnot, BXNotifyPageWillRemoveAnnotProc{pageWillRemoveAnnot}, afterClients);
  visit(kBXNotifyAnnotDidChange, BXNotifyAnnotDidChangeProc{annotDidChange}, beforeClients);
  visit(kBXNotifyDocWillDeletePages, BXNotifyDocWillDeletePagesProc{docWillDeletePages}, afterClients);
  visit(kBXNotifyDocDidChangePages, BXNotifyDocDidChangePagesProc{docDidChangePages}, beforeClients);
  visit(kBXNotifyDocWillSave, BXNotifyDocWillSaveProc{docWillSave}, afterClients);
  visit(kBXNotifyDocDidSave, BXNotifyDocDidSaveProc{docDidSave}, beforeClients);
}

}  // namespace

std::shared_ptr<CPDPageAnnotInfo> CPDPageAnnotInfoCache::AcquireInfo(PDPage page) {
  CPDPageAnnotInfoCache& cache = cacheOf(PDPageGetDoc(page));
  const KelObj dict = PDPageGetKelObj(page);
  if (auto info = cache.find(KelObjIdentity(dict))) return info;
  auto info = std::allocate_shared<CPDPageAnnotInfo>(Allocator<CPDPageAnnotInfo>(), dict);
  for (PDAnnot annot : elementsOf(KelDictGet(dict, atoms::Annots))) {
    if (info->ContainsAnnot(annot)) cache.pageOfAnnot[KelObjIdentity(annot)] = KelObjIdentity(dict);
  }
  // Stored last, so that a failure while building leaves no partial index in the cache.
  cache.infoOfPage.emplace(KelObjIdentity(dict), info);
  return info;
}

void CPDPageAnnotInfoCache::InvalidatePages(PDDoc doc, int32_t first, int32_t last) {
  auto& infos = cacheOf(doc).infoOfPage;
  // Stops early once no index is left, which saves looking up the remaining pages.
  for (int32_t index = first; index <= last && !infos.empty(); ++index)
    infos.erase(KelObjIdentity(PDDocGetPageObjByNum(doc, index)));
}

std::shared_ptr<CPDPageAnnotInfo> CPDPageAnnotInfoCache::find(uint64_t page) const {
  const auto found = infoOfPage.find(page);
  return found == infoOfPage.end() ? nullptr : found->second;
}

void PDPageAnnotInfoCacheInit() {
  forEachListener([](int32_t selector, auto procedure, int32_t priority) {
    BXNotificationRegister(selector, nullptr, reinterpret_cast<BXProcedure>(procedure), nullptr, priority);
  });
}

void PDPageAnnotInfoCacheTerm() {
  forEachListener([](int32_t selector, auto procedure, int32_t) {
    BWExtensionMgrUnregisterNotification(selector, nullptr, reinterpret_cast<BXProcedure>(procedure),
                                         nullptr);
  });
}

}  // namespace tovk
