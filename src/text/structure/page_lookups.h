/* Keeps what was computed from the structure and content of the pages that were asked about last. It belongs
 * to the document, and any change of the document's objects drops it. */
#pragma once

#include <memory>

#include "document/document.h"
#include "objects/document.h"

namespace tovk {

template <class Lookup, size_t capacity>
class PageLookups final : public DocumentPart {
 public:
  /* `make(page)` returns a Lookup. The result stays valid for as long as the caller holds it. */
  template <class Make>
  static std::shared_ptr<const Lookup> of(PDPage page, Make&& make) {
    static const char key = 0;
    PageLookups& self = documentPart<PageLookups>(*checked(page).doc, &key);
    const KelDoc doc = page->doc->kel;
    if (self.changeCount_ != doc->changeCount) self.entries_.clear();
    for (const Entry& entry : self.entries_) {
      if (KelObjEqual(entry.page, page->page)) return entry.lookup;
    }
    auto lookup = std::allocate_shared<const Lookup>(Allocator<Lookup>(), make(page));
    if (self.entries_.size() == capacity) self.entries_.erase(self.entries_.begin());
    self.entries_.push_back({page->page, lookup});
    self.changeCount_ = doc->changeCount; /* only now: parsing a page may touch objects too */
    return lookup;
  }

 private:
  struct Entry {
    KelObj page;
    std::shared_ptr<const Lookup> lookup;
  };

  Vector<Entry> entries_; /* oldest first */
  uint64_t changeCount_ = 0;
};

}  // namespace tovk
