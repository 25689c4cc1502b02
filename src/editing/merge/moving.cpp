/* Moving a page within its document. */
#include <algorithm>

#include "document/pages/page_labels.h"
#include "document/pages/page_tree.h"
#include "document/read_ahead.h"
#include "editing/containers.h"
#include "editing/merge/page_transfer.h"
#include "support/notifications.h"
#include "tovk/pd/merging.h"

namespace tovk {
namespace {

/* Moves the page in the page tree. `after` is a page index with the moved page already removed. On failure
 * the page is put back. */
void relinkPage(PDDoc doc, int32_t index, int32_t after) {
  const KelObj page = PDPageTreeFindPageObj(doc->pagesRoot, index);
  // Read the inherited values while the page still has its old ancestors; removal cuts that link.
  const PDPageInheritedBoxes boxes = PDPageGetInheritedBoxes(page);
  const KelObj resources = PDPageGetInheritedAttr(page, atoms::Resources);
  PDPageTreeRemovePage(doc, index);
  const BXErrorCode error = attempt([&] { PDPageTreeInsertPage(doc->kel, doc->pagesRoot, page, after); });
  // Insertion takes the index of the page to follow, so page 0 goes back after -1, before the
  // first page.
  if (error) PDPageTreeInsertPage(doc->kel, doc->pagesRoot, page, index - 1);
  PDPageSetInheritedBoxes(doc, page, boxes);
  // Store the resources on the page only if its new ancestors supply different ones.
  if (!KelObjEqual(PDPageGetInheritedAttr(page, atoms::Resources), resources))
    KelDictPut(page, atoms::Resources, storable(resources));
  raiseIf(error);
}

}  // namespace
}  // namespace tovk

using namespace tovk;

void PDDocMovePage(PDDoc doc, int32_t moveAfter, int32_t pageToMove) {
  edge([&] {
    PDDocRequirePerm(&checked(doc), kPDPermObjPage, kPDPermOprReorder);
    PDDocReleaseLinFileRec(doc);
    PDPageTreePrepareChange(doc);
    const int32_t count = PDDocGetNumPages(doc);
    require(moveAfter >= kPDBeforeFirstPage && moveAfter < count && pageToMove >= 0 && pageToMove < count);
    BXNotifyDocWillMovePages(doc, moveAfter, pageToMove, pageToMove);
    // Removing an earlier page shifts the later ones down: moving page 1 after page 3 gives 2, and
    // the page lands at index 3. If both numbers are equal, the page stays where it is.
    const int32_t after = pageToMove <= moveAfter ? moveAfter - 1 : moveAfter;
    BXErrorCode error = attempt([&] { relinkPage(doc, pageToMove, after); });
    doc->pageCount = -1;
    PDDocRenumberPageRecords(doc);
    // Labels take the caller's moveAfter, not the adjusted index.
    if (!error) error = attempt([&] { PDDocMovePageLabels(doc, pageToMove, moveAfter); });
    // Listeners were told that a move would come, so they hear of its end even on failure; the
    // error is raised last.
    BXNotifyDocDidMovePages(doc, after, pageToMove, pageToMove, error);
    BXNotifyDocDidChangePages(doc, kPDPageMoved, std::min(after + 1, pageToMove),
                              std::max(after + 1, pageToMove), error);
    BXNotifyDocDidChangeThumbs(doc);
    raiseIf(error);
  });
}
