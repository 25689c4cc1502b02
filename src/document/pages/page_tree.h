/* The page tree of a document: nodes with Kids and a Count of the pages below them, and pages as leaves.
 *
 * Real files have wrong counts, shared nodes and cycles. Reading trusts the counts, since a large document
 * must not load all its pages to find one. A lookup checks the nodes that it passes; on a contradiction it
 * repairs the tree (PDPageTreeRecount) and tries again. Before the first change the whole tree is counted
 * once, and changes keep the counts exact. */
#pragma once

#include "support/memory.h"
#include "tovk/pd/types.h"

namespace tovk {

bool PDPageTreeIsLeaf(KelObj node);
int32_t PDPageTreeNodeCount(KelObj node);

/* Corrects every Count and Parent. An intermediate node that occurs twice in the tree, or has the same Kids
 * array as another, is removed at its second occurrence; a page that occurs twice stays, and counts twice. */
void PDPageTreeRecount(KelObj root);
/* The number of pages. Checks the top of the tree, and repairs a tree that contradicts itself there. */
int32_t PDPageTreeCountWithRepair(KelObj root);
/* Counts and repairs the whole tree, unless that was done before. Call this before validating the page
 * numbers of a change. If the repair changes a page count that the client was already given, raises
 * badPageTree: the client's page numbers may now refer to other pages. */
void PDPageTreePrepareChange(PDDoc doc);

/* Where a page is in the tree: at index `position` in the Kids of `nodes.back()`. In a damaged file the
 * page's Parent may refer to another node. */
struct PageSpot {
  KelObj page = {};
  Vector<KelObj> nodes; /* from the root down */
  int32_t position = 0;
  int32_t pagesLeft = INT32_MAX; /* how many, from this one on, the Counts of all `nodes` include */
};

PageSpot PDPageTreeFindByIndex(KelObj root, int32_t index);
/* Returns the page dictionary. If the file is still being downloaded, waits for the bytes even in the
 * kBXFileNoWait mode. */
KelObj PDPageTreeFindPageObj(KelObj root, int32_t index);
/* Like PDPageTreeFindPageObj, but raises err::bytesNotReady if the file's mode forbids waiting. */
KelObj PDDocGetPageObjByNumInternal(KelObj root, int32_t index);
/* Returns the index of a page dictionary, or -1 if it is not in the page tree. */
int32_t PDPageNumFromKelObjInternal(KelObj page);

/* Inserts `page` after the page at index `insertAfter`; -1 inserts at the front. */
void PDPageTreeInsertPage(KelDoc doc, KelObj root, KelObj page, int32_t insertAfter);

/* Returns how often the page tree lists `page`: 0 if it is not in the tree, and more than 1 only in a damaged
 * file. */
int32_t PDPageTreeCountUses(PDDoc doc, KelObj page);

struct RemovedPage {
  KelObj page;
  bool stillInTree; /* a damaged tree may hold one page object in several places */
};
/* Removes a page from the tree, and any ancestors that become empty. The page object is not changed. */
RemovedPage PDPageTreeRemovePage(PDDoc doc, int32_t index);

}  // namespace tovk
