/* The indexes of a document's pages (page_info.h), and the listeners that keep them current.
 *
 * An index costs more memory than its annotations, so a page gets one only when it is needed: when a client
 * asks about replies, when an annotation with NM or IRT is added, and when any is removed. Drawing never
 * makes one. They are dropped after a save, which may collect objects, and with their page. */
#pragma once

#include <memory>

#include "interactive/replies/page_info.h"

namespace tovk {

/* Builds it when the page has none. It stays usable when the cache drops it meanwhile. */
std::shared_ptr<CPDPageAnnotInfo> acquirePageAnnotInfo(PDPage page);

void PDPageAnnotInfoCacheInit();
void PDPageAnnotInfoCacheTerm();

}  // namespace tovk
