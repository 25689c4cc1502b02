/* Creating and deleting pages. */
#include "document/document.h"
#include "document/jbig2_dictionaries.h"
#include "document/pages/deleted_annots.h"
#include "document/pages/page_labels.h"
#include "document/pages/page_tree.h"
#include "document/progress.h"
#include "document/read_ahead.h"
#include "document/structure/page_removal.h"
#include "objects/accessors.h"
#include "objects/document.h"
#include "objects/entries.h"
#include "objects/lifetime.h"
#include "objects/type_tests.h"
#include "support/notifications.h"

namespace tovk {
namespace {

KelObj newPageObj(PDDocRec& doc) {
  KelObj page = KelNewDict(doc.kel, true, 0);
  putName(page, atoms::Type, atoms::Page);
  KelDictPut(page, atoms::Resources, KelNewDict(doc.kel, false, 0));
  return page;
}

/* Stores what the page would otherwise inherit from its new parent: a crop box or a rotation. */
void overrideInherited(PDDocRec& doc, KelObj page, const BXFixedRect& mediaBox) {
  if (PDPageHasInheritedAttr(page, atoms::CropBox)) KelDictPutRect(doc.kel, page, atoms::CropBox, &mediaBox);
  if (PDPageHasInheritedAttr(page, atoms::Rotate)) putInteger(page, atoms::Rotate, 0);
}

// `after` may be kPDLastPage or -1: in a document of 5 pages kPDLastPage becomes 4 and the new
// page gets index 5, while -1 puts it first. In an empty document kPDLastPage becomes -1, which
// the range test accepts. A failure is kept in `code` until the listeners have been told, and
// raised after that.
PDPage createPage(PDDocRec& doc, int32_t after, BXFixedRect mediaBox) {
  PDDocReleaseLinFileRec(&doc);
  PDPageTreePrepareChange(&doc);
  int32_t count = PDDocGetNumPages(&doc);
  if (after == kPDLastPage) after = count - 1;
  require(after >= -1 && after < count);
  require(count < INT32_MAX, err::tooManyPages);

  PDInsertPagesRec insertion = {};
  insertion.size = sizeof insertion;
  insertion.doc = &doc;
  insertion.insertAfter = after;
  const DocHold hold(&doc); /* a listener may close it */
  BXNotifyDocWillInsertPages(&doc, after, nullptr, 0, 0);
  BXNotifyDocWillInsertPagesEx(&insertion);
  KelObj page = {};
  BXErrorCode code = attempt([&] {
    page = newPageObj(doc);
    KelDictPutRect(doc.kel, page, atoms::MediaBox, &mediaBox);
    PDPageTreeInsertPage(doc.kel, doc.pagesRoot, page, after);
    // Inheritance goes through the parent, so this can be asked only once the page is in the tree.
    overrideInherited(doc, page, mediaBox);
    doc.pageCount = -1;
    PDDocRenumberPageRecords(&doc, after + 1);
    PDDocShiftPageLabelsForInsert(&doc, after, 1);
  });
  // The step that failed may lie before or after the insertion, so the page is looked up in the
  // tree before it is taken out again. Errors of this cleanup are dropped, so that `code` stays
  // the one reported.
  if (code) {
    doc.pageCount = -1;
    ignoreErrors([&] {
      if (PDPageNumFromKelObjInternal(page) >= 0) PDPageTreeRemovePage(&doc, after + 1);
      KelObjDestroyUnacquired(page, true);
    });
  }
  insertion.error = code;
  BXNotifyDocDidInsertPages(&doc, after, nullptr, 0, 0, code);
  BXNotifyDocDidInsertPagesEx(&insertion);
  BXNotifyDocDidChangePages(&doc, kPDPagesInserted, after, after + 1, code);
  BXNotifyDocDidChangeThumbs(&doc);
  raiseIf(code);
  return PDDocAcquirePage(&doc, after + 1);
}

/* Content streams are not destroyed, since pages may share them.
 * The next full save drops the unreferenced ones. */
void removePage(PDDoc doc, int32_t index, DeletedAnnots& annots) {
  // The tree may refer to a page more than once, so the page is destroyed only when no place in
  // the tree is left. Its annotations are collected first, while its dictionary still exists.
  const auto [page, stillInTree] = PDPageTreeRemovePage(doc, index);
  if (stillInTree || !page.indirect || !isDict(page)) return;
  annots.add(page);
  KelObjDestroyUnacquired(page, true);
}

void deletePages(PDDoc doc, int32_t first, int32_t last, const BXProgressMonitorProcs* monitor,
                 void* clientData) {
  PDDocReleaseLinFileRec(doc);
  PDPageTreePrepareChange(doc);
  int32_t count;
  PDDocCheckPageRange(doc, &first, &last, &count);
  const DocHold hold(doc); /* a listener may close it */
  BXNotifyDocWillDeletePages(doc, first, last);
  BXNotifyDocWillChangePages(doc, kPDPagesDeleted, first, last);
  Vector<int32_t> sharedSymbols;
  DeletedAnnots annots(doc);
  int32_t removed = 0;
  BXErrorCode code = attempt([&] {
    ProgressScope progress(monitor, clientData, last - first + 1);
    // This call and the next take page indexes that hold only until the loop below starts removing
    // pages.
    sharedSymbols = PDDocJBIG2DictionariesOnDeletePages(doc, first, last);
    PDSFixParentTreeForPages(doc, first, last - first + 1);
    // Going backwards keeps the indexes of the pages still to be removed valid.
    for (int32_t index = last; index >= first; --index) {
      removePage(doc, index, annots);
      doc->pageCount = -1; /* the monitor may draw a page */
      progress.step(++removed);
    }
  });
  doc->pageCount = -1;
  // Pages already removed stay removed after an error, so labels and annotations follow the real
  // count. With first 5, last 9 and a failure in the third step, pages 9, 8 and 7 are gone, and
  // the labels shift for 3 pages from 9 - 3 + 1 = 7. The earliest error is the one reported.
  if (removed > 0) {
    BXErrorCode labels = attempt([&] { PDDocShiftPageLabelsForDelete(doc, last - removed + 1, removed); });
    if (!code) code = labels;
    BXErrorCode notes = attempt([&] { annots.destroy(); });
    if (!code) code = notes;
  }
  PDDocRenumberPageRecords(doc);
  BXNotifyDocDidDeletePages(doc, first, last, code);
  BXNotifyDocDidChangePages(doc, kPDPagesDeleted, first, last, code);
  // Raised only here, so that the listeners get both closing notifications even after a failure.
  raiseIf(code);
  if (!sharedSymbols.empty()) PDDocOptimizeJBIG2DictionariesForPages(doc, &sharedSymbols, 0, 0, true);
}

}  // namespace

}  // namespace tovk

using namespace tovk;

PDPage PDDocCreatePage(PDDoc doc, int32_t after, BXFixedRect mediaBox) {
  return edge([&] { return createPage(checked(doc), after, mediaBox); });
}

void PDDocDeletePages(PDDoc doc, int32_t first, int32_t last, const BXProgressMonitorProcs* monitor,
                      void* clientData) {
  edge([&] {
    checked(doc);
    PDDocRequirePerm(doc, kPDPermObjPage, kPDPermOprDelete);
    deletePages(doc, first, last, monitor, clientData);
  });
}
