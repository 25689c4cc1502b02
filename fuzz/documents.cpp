/* What applications ask of a document, and change in it: pages, boxes, labels, trees, information,
 * signatures. */
#include <algorithm>

#include "open_document.h"
#include "tovk/pd/destinations.h"
#include "tovk/pd/documents.h"
#include "tovk/pd/metadata.h"
#include "tovk/pd/pages.h"
#include "tovk/pd/security.h"
#include "tovk/pd/trees.h"

using namespace tovk;

namespace {

// Bounds the work on documents that claim a great many pages.
constexpr int32_t pagesSeen = 6;

void lookAtPages(PDDoc doc) {
  // The count is taken once: nothing in the loop adds or removes pages.
  for (int32_t i = 0, count = std::min(PDDocGetNumPages(doc), pagesSeen); i < count; ++i) {
    ignoreErrors([&] {
      AcquiredPDPage page(doc, i);
      BXFixedRect box;
      for (BXAtom name : {atoms::CropBox, atoms::ArtBox}) PDPageGetBox(page, name, &box);
      PDPageGetUserUnitSize(page);
      PDPageGetDuration(page);
      PDPageGetKelResources(page);
      // Goes from the page to its object and back to a number, which searches the page tree.
      PDPageNumFromKelObj(PDPageGetKelObj(page));
      // A page may have no thumbnail; only one that was acquired is released.
      if (PDThumb thumb = PDPageAcquireThumb(page)) PDThumbRelease(thumb);
    });
    // Apart from the block above, so a page that cannot be acquired still has its label looked up.
    ignoreErrors([&] {
      char label[100];
      PDDocGetLabelForPageNum(doc, i, label, sizeof label);
      // Searches for the label just read; if reading it raised an error, the search is skipped.
      PDDocFindPageNumForLabel(doc, label);
    });
  }
}

void lookAtTheRest(PDDoc doc) {
  char text[100];
  ignoreErrors([&] { PDDocGetInfo(doc, "Title", text, sizeof text); });
  ignoreErrors([&] { TextHolder all(PDDocGetXAPMetadata(doc)); });
  ignoreErrors([&] { PDDocIsSigned(doc); });
  ignoreErrors([&] { PDDocGetPageMode(doc); });
  // The one call here outside ignoreErrors: an error in it ends the function. The tree and the
  // value are shared by the two steps below.
  KelObj names = PDDocGetNameTree(doc, atoms::Dests), value;
  ignoreErrors([&] { PDNameTreeGet(names, "b", 1, &value); });
  ignoreErrors([&] { PDViewDestResolve(value, doc); });
}

// Each change stands alone, so one that the document refuses does not hold back the next.
void change(PDDoc doc) {
  KelDoc kel = PDDocGetKelDoc(doc);
  // The created page is handed over acquired and must be released. In 16.16 fixed point 1 << 16 is
  // 1, so the page is one unit on each side.
  ignoreErrors([&] { PDPageRelease(PDDocCreatePage(doc, 0, {0, 1 << 16, 1 << 16, 0})); });
  ignoreErrors([&] { PDDocDeletePages(doc, 0, 1, nullptr, nullptr); });
  ignoreErrors([&] { PDDocSetPageLabel(doc, 1, PDPageLabelNew(doc, atoms::r, "p", 1, 3)); });
  ignoreErrors([&] {
    PDNameTree tree = PDDocCreateNameTree(doc, atoms::Dests);
    PDNameTreePut(tree, KelNewString(kel, false, "bb", 2), KelNewInteger(kel, false, 1));
    // Removes a key other than the one just put: "b", which lookAtTheRest searched for, not "bb".
    PDNameTreeRemove(tree, "b", 1);
  });
  ignoreErrors([&] { PDDocSetInfo(doc, "Title", "new", 3); });
  ignoreErrors([&] { PDDocRemoveAllSignatures(doc); });
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  // The pages are looked at a second time to walk the page tree and labels as change left them.
  runSteps(data, size, {lookAtPages, lookAtTheRest, change, lookAtPages});
  return 0;
}
