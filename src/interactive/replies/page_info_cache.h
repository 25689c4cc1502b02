/* The indexes of a document's pages (page_info.h), and the listeners that keep them current.
 *
 * An index costs more memory than its annotations, so a page gets one only when it is needed: when a client
 * asks about replies, when an annotation with NM or IRT is added, and when any is removed. Drawing never
 * makes one. They are dropped with their page, and when a save gives the document a new file, which
 * collects objects. */
#pragma once

#include <memory>

#include "document/document.h"
#include "interactive/replies/page_info.h"

namespace tovk {

/* Keyed by KelObjIdentity: page numbers shift, and annotations need not name their page. */
struct CPDPageAnnotInfoCache : DocumentPart {
  /* Builds the index when the page has none. It stays usable when the cache drops it meanwhile. */
  static std::shared_ptr<CPDPageAnnotInfo> AcquireInfo(PDPage page);
  /* Drops the indexes of the pages `first` to `last`, both included. */
  static void InvalidatePages(PDDoc doc, int32_t first, int32_t last);

  /* Null when the page has no index. */
  std::shared_ptr<CPDPageAnnotInfo> find(uint64_t page) const;

  HashMap<uint64_t, std::shared_ptr<CPDPageAnnotInfo>> infoOfPage;
  HashMap<uint64_t, uint64_t> pageOfAnnot;
  BXFile fileBeforeSave = nullptr;
};

/* Register and unregister the listeners on this thread. */
void PDPageAnnotInfoCacheInit();
void PDPageAnnotInfoCacheTerm();

}  // namespace tovk
