/* The page tree of a document: nodes with Kids and a Count of the pages below them, and pages as leaves.
 *
 * Files have trees whose counts lie, whose nodes are shared or lead back to themselves. Looking up a page
 * trusts the counts, since a large document must not load all its pages to find one; what it meets on the way
 * is checked, and on a contradiction the tree is put in order (PDPageTreeRecount) before the lookup is tried
 * again. */
#pragma once

#include "support/memory.h"
#include "tovk/pd/types.h"

namespace tovk {

bool PDPageTreeIsLeaf(KelObj node);
int32_t PDPageTreeNodeCount(KelObj node);

/* Makes every Count and Parent right. A node that the tree holds a second time is taken out there. */
void PDPageTreeRecount(KelObj root);
/* The number of pages, after putting a tree in order that contradicts itself. */
int32_t PDPageTreeCountWithRepair(KelObj root);

/* Where a page stands: in the Kids of the last node, at `position`. The Parent entries of a file may say
 * otherwise. */
struct PageSpot {
  KelObj page = {};
  Vector<KelObj> nodes; /* from the root down */
  int32_t position = 0;
};

PageSpot PDPageTreeFindByIndex(KelObj root, int32_t index);
KelObj PDPageTreeFindPageObj(KelObj root, int32_t index);
/* -1 for an object that is in no page tree. */
int32_t PDPageNumFromKelObjInternal(KelObj page);

/* Puts a page in after the given index; before all others for -1. */
void PDPageTreeInsertPage(KelDoc doc, KelObj root, KelObj page, int32_t insertAfter);
/* Takes a page out of the tree, with the nodes above it that it leaves empty. The page itself stays as it is.
 */
void PDPageTreeRemove(const PageSpot& spot);

/* How often each page object (by its number) stands in the tree. Sound files have each once. */
HashMap<int32_t, int32_t> PDPageTreeUses(KelObj root);

}  // namespace tovk
