/* The page tree of a document: nodes with Kids and a Count of the pages below them, and pages as leaves.
 *
 * Files have trees whose counts are wrong, whose nodes are shared or lead back to themselves. Reading trusts
 * the counts, since a large document must not load all its pages to find one; what a lookup meets on its way
 * is checked, and on a contradiction the tree is repaired (PDPageTreeRecount) and the lookup tried again.
 * Before the first change the whole tree is counted exactly, once; the changes keep it so. */
#pragma once

#include "support/memory.h"
#include "tovk/pd/types.h"

namespace tovk {

bool PDPageTreeIsLeaf(KelObj node);
int32_t PDPageTreeNodeCount(KelObj node);

/* Makes every Count and Parent right. A node that the tree holds a second time is removed there. */
void PDPageTreeRecount(KelObj root);
/* The number of pages. Checks the top of the tree, and repairs a tree that contradicts itself there. */
int32_t PDPageTreeCountWithRepair(KelObj root);
/* Counts the whole tree unless that was done. Call it before checking the page numbers of a change.
 * Raises, once, when the client was told another number of pages: its page numbers may mean other pages. */
void PDPageTreePrepareChange(PDDoc doc);

/* Where a page stands: in the Kids of the last node, at `position`. The Parent entries of a file may say
 * otherwise. */
struct PageSpot {
  KelObj page = {};
  Vector<KelObj> nodes; /* from the root down */
  int32_t position = 0;
};

PageSpot PDPageTreeFindByIndex(KelObj root, int32_t index);
/* Waits for the bytes of a served file, whatever its mode is. */
KelObj PDPageTreeFindPageObj(KelObj root, int32_t index);
/* The same, but raises err::bytesNotReady for a file that is not to wait. */
KelObj PDDocGetPageObjByNumInternal(KelObj root, int32_t index);
/* -1 for an object that is in no page tree. */
int32_t PDPageNumFromKelObjInternal(KelObj page);

/* Puts a page in after the given index; before all others for -1. */
void PDPageTreeInsertPage(KelDoc doc, KelObj root, KelObj page, int32_t insertAfter);

/* In how many places of the tree a page object stands. Sound files have each once. */
int32_t PDPageTreeUses(PDDoc doc, KelObj page);

struct RemovedPage {
  KelObj page;
  bool stillInTree; /* a damaged tree may hold one page object in several places */
};
/* Takes a page out of the tree, with the nodes above it that it leaves empty. The page object stays as it is.
 */
RemovedPage PDPageTreeRemovePage(PDDoc doc, int32_t index);

}  // namespace tovk
