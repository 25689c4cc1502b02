/* A per-document cache of lookup tables computed from a page's structure and content. It holds the
 * `capacity` most recently computed pages, and any change to the document's objects clears it. */
#pragma once

#include "content/per_page_cache.h"
#include "document/document.h"
#include "objects/document.h"

namespace tovk {

template <class Lookup, size_t capacity>
class PageLookups final : public DocumentPart {
 public:
  /* Returns the page's cached Lookup, calling `make(page)` on a miss. The result stays valid while the
   * caller holds it. */
  template <class Make>
  static std::shared_ptr<const Lookup> of(PDPage page, Make&& make) {
    const PDDoc doc = checked(page).doc;
    PageLookups& self = documentPart<PageLookups>(*doc);
    if (self.changeCount_ != doc->kel->changeCount) self.cache_.forget(doc);
    if (auto* known = self.cache_.Lookup(doc, page->index)) return static_cast<Cached*>(known)->lookup;

    auto lookup = std::allocate_shared<const Lookup>(Allocator<Lookup>(), make(page));
    self.cache_.Insert(doc, page->index, std::make_unique<Cached>(lookup));
    /* Read the change count again after make(), since parsing a page may change objects. */
    self.changeCount_ = doc->kel->changeCount;
    return lookup;
  }

 private:
  struct Cached final : CPerPageCache::CCachedData {
    explicit Cached(std::shared_ptr<const Lookup> lookup) : lookup(std::move(lookup)) {}
    std::shared_ptr<const Lookup> lookup;
  };

  CPerPageCache cache_{capacity};
  uint64_t changeCount_ = 0;
};

}  // namespace tovk
