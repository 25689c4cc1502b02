/* Mends the page tree of a damaged document. The pages and nodes below a lost node still name it as their
 * Parent. In a file that was cut off, the catalog and the root of the tree are often missing, since many
 * programs write them last. */
#pragma once

#include "objects/value.h"

namespace tovk {

/* Whether `node` can be a page or a node of the page tree. One that counts pages, but has no Kids, is
 * damaged.
 */
bool isPageTree(KelObj node);

/* If the document has no page tree, makes one of the pages and nodes that have lost their parents, in the
 * order of the file, and also a catalog if need be. Returns whether the document has a page tree then. */
bool restorePageTree(KelDoc doc);

/* Makes the nodes anew that the tree below `root` lists, but that are lost. */
void restoreLostNodes(KelDoc doc, KelObj root);

}  // namespace tovk
