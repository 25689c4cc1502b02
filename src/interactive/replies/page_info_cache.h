/* The reply indexes of a document's pages (CPDPageAnnotInfo), and the listeners that keep them current.
 *
 * An index costs more memory than the annotations themselves, so a page gets one only when needed: when a
 * client asks about replies, when an annotation with NM or IRT is added, and when any annotation is
 * removed. Drawing never makes one. An index is dropped with its page. It is also dropped when a save
 * gives the document a new file, since such a save garbage-collects objects. */
#pragma once

#include <memory>

#include "document/document.h"
#include "interactive/replies/page_info.h"

namespace tovk {

/* The maps are keyed by KelObjIdentity, because page numbers shift and annotations need not name their
 * page. */
struct CPDPageAnnotInfoCache : DocumentPart {
  /* Returns the page's index, building it if necessary. The result stays usable even if the cache drops
   * it. */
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
