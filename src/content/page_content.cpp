/* The exported functions of the cache of page contents. */
#include <algorithm>

#include "content/page_cache.h"
#include "content/state.h"

using namespace tovk;

namespace {

PagePDEContentCache& cache() {
  requireStarted();
  return *contentState().pageCache;
}

/* Calls `use(entry)` if the page's content is cached, and returns whether it is. */
template <class Use>
BXBool withEntry(PDPage page, Use use) {
  return edge([&] {
    // A null page counts as uncached and never reaches the cache. The shared pointer held here
    // keeps the entry alive while `use` runs, even if the cache drops it meanwhile.
    const auto entry = page ? cache().find(page) : nullptr;
    if (entry) use(*entry);
    return entry != nullptr;
  });
}

using Listeners = Vector<PageContentListener> PagePDEContentCache::*;

void remove(Listeners which, PageContentListener listener) {
  // Erases the pair only where both procedure and client match; removing a pair that was never
  // added does nothing.
  edge([&] { std::erase(cache().*which, listener); });
}

void add(Listeners which, PageContentListener listener) {
  edge([&] {
    Vector<PageContentListener>& listeners = cache().*which;
    require(listener.procedure);
    // Adding the same pair twice keeps one copy, so a single removal is enough to undo any number
    // of additions.
    if (std::find(listeners.begin(), listeners.end(), listener) == listeners.end())
      listeners.push_back(listener);
  });
}

}  // namespace

PDEContent tovk::PDPageAcquirePDEContentCanRaise(PDPage page, BXExtension self) {
  return cache().acquire(page, self);
}

PDEContent PDPageAcquirePDEContent(PDPage page, BXExtension self) {
  PDEContent content = nullptr;
  // If `acquire` raises, the assignment never happens and the caller gets the initial null.
  ignoreErrors([&] { content = cache().acquire(page, self); });
  return content;
}

int32_t PDPageReleasePDEContent(PDPage page, BXExtension self) {
  return edge([&] { return page ? cache().release(page, self) : 0; });
}

void PDPageSetPDEContentCanRaise(PDPage page, BXExtension self) {
  edge([&] { cache().writeBack(page, self); });
}

BXBool PDPageSetPDEContent(PDPage page, BXExtension self) {
  return attempt([&] { cache().writeBack(page, self); }) == 0;
}

BXBool PDPageGetPDEContentFlags(PDPage page, uint32_t* flags) {
  // Cleared before the lookup, so that the caller reads 0 rather than garbage when the page is not
  // cached.
  if (flags) *flags = 0;
  return withEntry(page, [&](PageContentEntry& entry) { required(flags) = entry.flags; });
}

BXBool PDPageSetPDEContentFlags(PDPage page, uint32_t flags) {
  return withEntry(page, [&](PageContentEntry& entry) {
    // Exactly one target survives. The char proc bit wins and discards all other bits; without it,
    // the form bit is cleared and the page bit forced on, so kPDEContentToForm alone is stored as
    // kPDEContentToPage.
    entry.flags = flags & kPDEContentToCharProc ? uint32_t{kPDEContentToCharProc}
                                                : (flags & ~kPDEContentToForm) | kPDEContentToPage;
  });
}

BXBool PDPageGetPDEContentFilters(PDPage page, int32_t* count, BXAtom** filters) {
  if (count) *count = 0;
  return withEntry(page, [&](PageContentEntry& entry) {
    required(count) = static_cast<int32_t>(entry.filters.size());
    // Copies into the caller's own array, which must have room for all of the entry's filters.
    // Passing null for `filters` yields just the count, with which the array can be sized.
    if (filters) std::copy(entry.filters.begin(), entry.filters.end(), &required(*filters));
  });
}

BXBool PDPageSetPDEContentFilters(PDPage page, int32_t count, const BXAtom* filters) {
  return withEntry(page, [&](PageContentEntry& entry) {
    require(filters || count <= 0);
    // A count of zero or less clears the list, which is why null `filters` is accepted then.
    // Entries beyond kPDEMaxPageFilters are silently cut off.
    entry.filters.assign(filters, filters + std::clamp<int32_t>(count, 0, kPDEMaxPageFilters));
  });
}

void PDPageRegisterForPDEContentChanged(PDPagePDEContentProc procedure, BXExtension self) {
  add(&PagePDEContentCache::changeListeners, {procedure, self});
}

void PDPageUnRegisterForPDEContentChanged(PDPagePDEContentProc procedure, BXExtension self) {
  remove(&PagePDEContentCache::changeListeners, {procedure, self});
}

void PDPageRegisterForPDEContentNotCached(PDPagePDEContentProc procedure, BXExtension self) {
  add(&PagePDEContentCache::dropListeners, {procedure, self});
}

void PDPageUnRegisterForPDEContentNotCached(PDPagePDEContentProc procedure, BXExtension self) {
  remove(&PagePDEContentCache::dropListeners, {procedure, self});
}

void PDPagePDEContentWasChanged(PDPage page, BXExtension self) {
  edge([&] { cache().announceChange(page, self); });
}

void PDPageSuspendPDEContentChanged(PDPage page) {
  // During a write-back the call leaves the flag as it was; an earlier suspension stays in force.
  withEntry(page, [](PageContentEntry& entry) { entry.suspended |= !cache().writingBack; });
}

void PDPageResumePDEContentChanged(PDPage page) {
  // Suspensions are not counted: one resume ends them all, whichever client asked.
  withEntry(page, [](PageContentEntry& entry) { entry.suspended = false; });
}
