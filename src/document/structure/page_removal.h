/* Keeps the structure tree sound when pages are deleted or replaced. Works on objects alone: no page is
 * parsed. */
#pragma once

#include "tovk/pd/types.h"

namespace tovk {

/* Plug-ins reach these through a table, so they have C linkage. */
extern "C" {
/* Call before the pages are deleted. Removes the marked-content and object kids on them, their entries in
 * the ParentTree, and every Pg that names one of them. Elements stay, even without kids. Damaged parts are
 * skipped. */
void PDSFixParentTreeForPages(PDDoc doc, int32_t first, int32_t count);

/* Whether the page, or an XObject in its resources, has a key into the ParentTree. */
BXBool PDPageHasStructureRefs(PDPage page);
}

}  // namespace tovk
