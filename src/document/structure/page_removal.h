/* Keeps the structure tree consistent when pages are deleted or replaced. No content stream is parsed. */
#pragma once

#include "tovk/pd/types.h"

namespace tovk {

/* Plug-ins reach these through an HFT, so they have C linkage. */
extern "C" {
/* Call before deleting the `count` pages from `first` on. Removes the marked-content and object kids on
 * those pages, the ParentTree entries of those kids, and every Pg that refers to one of the pages. Structure
 * elements that this leaves without kids are destroyed. Damaged parts are skipped. */
void PDSFixParentTreeForPages(PDDoc doc, int32_t first, int32_t count);

/* Whether the page, or an XObject in its resources, has a key into the ParentTree. */
BXBool PDPageHasStructureRefs(PDPage page);
}

}  // namespace tovk
