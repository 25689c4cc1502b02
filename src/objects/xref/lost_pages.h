/* Gives a repaired document its page tree again when the damage has hit the catalog or the root of the tree.
 * In a file that was cut off, both are often missing, since many programs write them last. */
#pragma once

#include "objects/xref/file_scan.h"

namespace tovk {

/* Whether `pages`, the Pages entry of a catalog, can be the root of a page tree. */
bool isPageTree(KelObj pages);

/* If the document has no page tree, makes one of the pages and nodes that have lost their parents, in the
 * order of the file, and also a catalog if need be. Returns whether the document has a page tree then. */
bool restorePageTree(KelDoc doc, const KelFileScan& found);

}  // namespace tovk
