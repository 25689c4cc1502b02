/*
 * Keeps parsed page contents, so that clients that acquire the same page share one PDEContent, and
 * writes that content back to the page. An acquire adds a holder to the page's entry and a release
 * removes one. When a content is dropped while it has holders, it moves to the entry's `retired`
 * list, so their pointers stay good until the last release. Notifications tell the cache when to
 * drop contents or mark them as changed from outside. An entry without content and without holders
 * is erased.
 */
#include "content/page_cache.h"

#include <algorithm>

#include "content/own_resources.h"
#include "content/parser/parse.h"
#include "content/writer/write.h"
#include "document/document.h"
#include "document/host_text.h"
#include "document/pages/page_matrices.h"
#include "support/notifications.h"
#include "support/time/clock.h"

namespace tovk {
namespace {

/* Returns the filters with which the page's content is written back: those of its first content stream. */
Vector<BXAtom> filtersOfPage(KelObj page) {
  // Of three reusable filters the first two are kept. The content is encoded anew, so the list
  // need not match the old stream.
  constexpr size_t mostKept = 2;
  const KelObj contents = entryOf(page, atoms::Contents);
  Vector<BXAtom> names;
  for (const PDEFilterSpec& filter :
       contentFiltersOf(isArray(contents) ? KelArrayGet(contents, 0) : contents))
    if (names.size() < mostKept) names.push_back(filter.name);
  return names;
}

bool mayChangeContents(PDPagesChange change) {
  // The second test takes a range of codes, so it depends on their order in PDPagesChange.
  return change == kPDPagesReplaced || change == kPDPagesRotated ||
         (change >= kPDPageResourceAdded && change <= kPDPageContentsRemoved);
}

}  // namespace

void updateLastModified(KelObj page) {
  // PDF requires LastModified in a page with PieceInfo, where it shows whether private data is
  // older than the content. Other pages are left alone.
  if (!KelDictKnown(page, atoms::PieceInfo)) return;
  const KelDoc doc = KelObjGetDoc(page);
  const PDEKelDocDirtyGuard guard(doc);
  BXTimeRec now;
  BXGetLocalTimeRec(&now);
  char date[100];
  PDFormatDateString(now, date, sizeof date);
  KelDictPutKeyString(page, "LastModified",
                      KelNewString(doc, false, date, static_cast<int32_t>(strlen(date))));
}

PagePDEContentCache::PagePDEContentCache() {
  // The destructor does not run if a constructor fails, so registrations already made are undone
  // here. They would otherwise call into a dead object.
  const auto undo = onFailure([&] { listen(BWExtensionMgrUnregisterNotification); });
  listen(BWExtensionMgrRegisterNotification);
}

PagePDEContentCache::~PagePDEContentCache() {
  ignoreErrors([&] { listen(BWExtensionMgrUnregisterNotification); });
}

/* Calls `change`, which registers or unregisters a listener, for each notification that the cache needs. */
void PagePDEContentCache::listen(void (*change)(int32_t, BXExtension, BXProcedure, void*)) {
  // Registering and unregistering both come through here, so that they pass the same procedures
  // and the same `self`. The lambdas capture nothing, as they must to become plain function
  // pointers.
  static constexpr BXNotifyDocWillDeletePagesProc dropPages = [](PDDoc doc, int32_t first, int32_t last,
                                                                 void* self) {
    auto& cache = *static_cast<PagePDEContentCache*>(self);
    // entriesOf returns its own list, which matters because `drop` can erase from `entries_`.
    for (const Entry& entry : cache.entriesOf(doc, first, last)) cache.drop(entry);
  };
  const BXNotifyDocWillCloseProc willClose = [](PDDoc doc, void* self) {
    dropPages(doc, -1, INT32_MAX, self);
  };
  const BXNotifyDocWillSaveExProc willSave = [](PDDoc doc, void*, void* self) {
    static_cast<PagePDEContentCache*>(self)->dropIdle(doc);
  };
  const BXNotifyPageContentsDidChangeProc contentsChanged = [](PDPage page, void* self) {
    auto& cache = *static_cast<PagePDEContentCache*>(self);
    if (const Entry entry = cache.find(page)) cache.changedFromOutside(entry);
  };
  const BXNotifyDocDidChangePagesProc pagesChanged = [](PDDoc doc, PDPagesChange kind, int32_t first,
                                                        int32_t last, BXErrorCode, void* self) {
    auto& cache = *static_cast<PagePDEContentCache*>(self);
    if (!mayChangeContents(kind)) return;
    // Errors are caught for each entry, so that one bad page does not keep the others from being
    // marked.
    for (const Entry& entry : cache.entriesOf(doc, first, last))
      ignoreErrors([&] {
        cache.changedFromOutside(entry);
        if (kind == kPDPageContentsAdded) cache.retireChanged(entry);
      });
  };
  change(kBXNotifyDocWillDeletePages, nullptr, BXProcedure(dropPages), this);
  change(kBXNotifyDocWillClose, nullptr, BXProcedure(willClose), this);
  /* An open document gets DocDidOpen again when it is reloaded. Its cached pages are then dropped as on
   * closing. */
  change(kBXNotifyDocDidOpen, nullptr, BXProcedure(willClose), this);
  change(kBXNotifyDocWillSaveEx, nullptr, BXProcedure(willSave), this);
  change(kBXNotifyPageContentsDidChange, nullptr, BXProcedure(contentsChanged), this);
  change(kBXNotifyDocDidChangePages, nullptr, BXProcedure(pagesChanged), this);
}

PagePDEContentCache::Key PagePDEContentCache::keyOf(PDDoc doc, KelObj page) {
  // The key uses the page's object and not the PDPage handle, so different handles of one page
  // lead to the same entry.
  return {doc->serial, KelObjIdentity(page)};
}

PagePDEContentCache::Entry PagePDEContentCache::find(PDPage page) const {
  const PDPageRec& record = checked(page);
  const auto found = entries_.find(keyOf(record.doc, record.page));
  // An entry whose content was dropped remains while it has holders, but counts as not found here.
  return found != entries_.end() && found->second->content ? found->second : nullptr;
}

Vector<PagePDEContentCache::Entry> PagePDEContentCache::entriesOf(PDDoc doc, int32_t first,
                                                                  int32_t last) const {
  Vector<Entry> found;
  for (const auto& [key, entry] : entries_) {
    if (key.first != doc->serial || !entry->content) continue;
    int32_t index = -1;
    const KelObj page = entry->page;
    // A page whose number cannot be determined counts as inside the range. For a whole document,
    // callers pass -1 and INT32_MAX: no number is then looked up, and the index -1 lies in the
    // range.
    const bool isUnknown = last != INT32_MAX && attempt([&] { index = PDPageNumFromKelObj(page); });
    if (isUnknown || (index >= first && index <= last)) found.push_back(entry);
  }
  return found;
}

PDEContent PagePDEContentCache::acquire(PDPage page, BXExtension client) {
  // Holders of the stale content keep it through `retired`, while this caller gets a new parse of
  // the page.
  if (const Entry stale = find(page); stale && stale->changed) drop(stale);
  if (!find(page)) makeRoom();
  Entry entry = find(page);
  if (!entry) {
    require(isDict(page->page));
    // Parses before the entry is created, so that a failure leaves no empty entry behind.
    const ContentRef content = PDEContentParse(page->page, kelNullObj);
    Vector<BXAtom> filters = filtersOfPage(page->page);
    const Entry fresh = std::make_shared<PageContentEntry>();
    // If an entry without content is still there for its holders, try_emplace returns that one,
    // and its holders and retired contents are kept.
    entry = entries_.try_emplace(keyOf(page->doc, page->page), fresh).first->second;
    entry->page = page->page;
    entry->content = content;
    entry->filters = std::move(filters);
    entry->flags = kPDEContentToPage;
    entry->changed = entry->suspended = false;
  }
  // Each acquire adds a holder, even for the same client, and needs its own release. The content
  // pointer lets requireCurrent tell later which version the client has.
  entry->holders.push_back({client, page, entry->content.get()});
  entry->lastUse = ++useCounter_;
  return entry->content.get();
}

int32_t PagePDEContentCache::release(PDPage page, BXExtension client) {
  // `attempt` gives a nonzero code if the handle is no longer valid. No key can be made from it
  // then, so it is only compared with the handles that the holders recorded.
  const bool wasDeleted = attempt([&] { checked(page); }) != 0;
  const auto letGo = [&](PageContentEntry& entry) {
    // Searches from the end, so that a client's latest acquire is released first.
    const auto holder =
        std::find_if(entry.holders.rbegin(), entry.holders.rend(), [&](const PageContentHolder& one) {
          return one.client == client && (!wasDeleted || one.handle == page);
        });
    if (holder == entry.holders.rend()) return false;
    // The base of a reverse iterator points one past its element, hence the step. For the last of
    // three holders, `base()` alone would be the end, and after the step it is index 2.
    entry.holders.erase(std::next(holder).base());
    if (entry.holders.empty()) {
      entry.retired.clear();
      entry.borrowed.clear();
    }
    return true;
  };
  if (wasDeleted) {
    for (const auto& [key, entry] : entries_)
      if (!entry->content && letGo(*entry)) break;
  } else if (const auto found = entries_.find(keyOf(page->doc, page->page)); found != entries_.end()) {
    letGo(*found->second);
    if (found->second->content) return static_cast<int32_t>(found->second->holders.size());
  }
  forgetUnused();
  return 0;
}

/* If the cache is full, evicts the least recently used content that nobody holds, or else grows. */
void PagePDEContentCache::makeRoom() {
  size_t cached = 0;
  Entry oldest;
  for (const auto& [key, entry] : entries_) {
    if (!entry->content) continue;
    ++cached;
    // Contents with holders are not candidates, since a client may be editing them.
    if (entry->holders.empty() && (!oldest || entry->lastUse < oldest->lastUse)) oldest = entry;
  }
  if (cached < capacity_) return;
  if (oldest)
    drop(oldest);
  else
    capacity_ += 2;
}

void PagePDEContentCache::drop(const Entry& entry) {
  // Keeps the content alive for the listeners below, as the entry may have had the last reference.
  // `entry` must be the caller's own pointer and not one inside `entries_`, because forgetUnused
  // may erase that.
  const ContentRef content = entry->content;
  if (!content) return;
  if (!entry->holders.empty()) entry->retired.push_back(content);
  entry->content = nullptr;
  forgetUnused();
  if (dropListeners.empty()) return;
  const AcquiredPDPage page(PDPageAcquireFromKelObj(entry->page));
  // Goes through a copy of the list, so that a listener can remove itself while it is called.
  for (const PageContentListener& listener : Vector<PageContentListener>(dropListeners))
    if (listener.client) ignoreErrors([&] { listener.procedure(page, content.get()); });
}

void PagePDEContentCache::retireChanged(const Entry& entry) {
  if (entry && entry->changed) drop(entry);
}

void PagePDEContentCache::announceNewContents(PDPage page) {
  // The notification comes back to contentsChanged, which marks the entry. Only then does
  // retireChanged have something to drop.
  PDPageNotifyContentsDidChange(page);
  retireChanged(find(page));
}

void PagePDEContentCache::dropIdle(PDDoc doc) {
  for (const Entry& entry : entriesOf(doc, -1, INT32_MAX))
    if (entry->holders.empty()) drop(entry);
}

void PagePDEContentCache::forgetUnused() {
  std::erase_if(entries_,
                [](const auto& pair) { return !pair.second->content && pair.second->holders.empty(); });
}

/* Raises badParameter if the content that the client acquired last is stale. Its edits would be lost. */
void PagePDEContentCache::requireCurrent(PDPage page, BXExtension client) const {
  // Looks in `entries_` directly, because `find` hides an entry whose content was dropped, which
  // is a case to catch. A client that holds A while the entry has B or nothing is refused, and one
  // that holds nothing passes.
  const auto found = entries_.find(keyOf(checked(page).doc, page->page));
  if (found == entries_.end()) return;
  const PageContentEntry& entry = *found->second;
  const auto holder = std::find_if(entry.holders.rbegin(), entry.holders.rend(),
                                   [&](const PageContentHolder& one) { return one.client == client; });
  require(holder == entry.holders.rend() || holder->held == entry.content.get());
}

void PagePDEContentCache::writeBack(PDPage page, BXExtension client) {
  requireCurrent(page, client);
  const Entry entry = find(page);
  if (!entry) return;
  // This reference keeps the content alive while the notifications below run client code.
  const ContentRef content = entry->content;
  PDEFilters filters;
  for (BXAtom name : entry->filters) filters.push_back({.name = name});
  putIntoPage(writeContent(*content, entry->flags, content->attrs, page->doc->kel, filters), entry->page);
  // Must follow writeContent, which has made the copies that the elements now switch to.
  const Vector<GStateRef> replaced = takeOwnResources(*content, page->doc->kel);
  // Clients may still use objects of the old graphics states, so these live until the last holder
  // releases the page.
  if (!entry->holders.empty())
    entry->borrowed.insert(entry->borrowed.end(), replaced.begin(), replaced.end());
  updateLastModified(entry->page);
  entry->changed = false;
  entry->lastUse = ++useCounter_;
  PDEContentSetPage(content.get(), entry->page);

  // While this is set, changedFromOutside ignores the notification about our own write. The former
  // value is restored even after an error, so a nested write-back does not end the outer one's
  // protection.
  const bool outer = std::exchange(writingBack, true);
  const auto end = onExit([&] { writingBack = outer; });
  PDPageNotifyContentsDidChangeEx(page, true);
  announceChange(page, client);
}

void PagePDEContentCache::announceChange(PDPage page, BXExtension client) {
  const Entry entry = find(page);
  if (!entry || changeListeners.empty()) return;
  const ContentRef content = entry->content;
  // Works on copies, since a listener may acquire or release pages. A client with two holds on the
  // page is called twice.
  const Vector<PageContentHolder> holders = entry->holders;
  for (const PageContentListener& listener : Vector<PageContentListener>(changeListeners))
    for (const PageContentHolder& holder : holders)
      if (listener.client != client && holder.client == listener.client)
        listener.procedure(page, content.get());
}

void PagePDEContentCache::changedFromOutside(const Entry& entry) {
  if (entry->suspended || writingBack) return;
  // Only marks the content, which clients may be using. It is dropped later by `acquire` or
  // retireChanged.
  entry->changed = true;
  /* announceChange skips the client it is given. `this` is no client, so all are notified. */
  if (const AcquiredPDPage page(PDPageAcquireFromKelObj(entry->page)); page)
    announceChange(page, reinterpret_cast<BXExtension>(this));
}

}  // namespace tovk
