/* Everything that a reader clicks or comments on: annotations with their actions and replies, bookmarks and
 * threads. The data is read as a document and, when its catalog has an FDF dictionary, imported as notes too.
 */
#include "interactive/annotations/appearance.h"
#include "interactive/replies/replies.h"
#include "interactive/rich_text/rich_text.h"
#include "interactive/threads/beads.h"
#include "open_document.h"
#include "support/cabinets/cabinet.h"
#include "tovk/pd.h"

using namespace tovk;

namespace {

// Bounds the loop in useAnnots, which may lengthen the list it walks.
constexpr int32_t annotsSeen = 8;

// Each group of calls has its own ignoreErrors, so an appearance that fails does not keep the
// copying or grouping from being tried.
void useAnnot(PDPage page, PDAnnot annot) {
  ignoreErrors([&] {
    KelObj form;
    FloatMatrix matrix;
    if (PDAnnotGetNormalAppearance(annot, &form))
      PDAnnotGetAppearanceMatrix(annot, form, 2, 90, &matrix, nullptr);
  });
  // The text is written back as it was read. The holder is a temporary, so the cabinet lives until
  // the set call has returned.
  ignoreErrors([&] { PDAnnotSetRichContents(annot, CabHolder(PDAnnotGetRichContents(annot)).get()); });
  ignoreErrors([&] {
    PDAnnotClipboardData* data = PDAnnotCopy(page, annot);
    // Set up before the paste, so that the clipboard data is destroyed however the block is left.
    auto destroy = onExit([&] { PDAnnotDestroyClipboardData(data); });
    PDAnnotPaste(page, nullptr, data);
  });
  ignoreErrors([&] {
    PDPageAnnotInfoGetThreadPosition(page, annot, nullptr, nullptr);
    // Annotation 0 is the group's anchor and annotation 1 is then named leader, so for the first
    // two the annotation is paired with itself.
    PDPageAnnotInfoAddToGroup(page, PDPageGetAnnot(page, 0), annot);
    PDPageAnnotInfoSetGroupLeader(page, annot, PDPageGetAnnot(page, 1));
  });
}

void useAnnots(PDDoc doc) {
  const AcquiredPDPage page(doc, 0);
  // The count is asked for anew in each round because useAnnot pastes into the same page. With 3
  // annotations at first, pasted ones may be visited too, up to index 7.
  for (int32_t i = 0; i < std::min(PDPageGetNumAnnots(page), annotsSeen); ++i)
    useAnnot(page, PDPageGetAnnot(page, i));
  PDPageAnnotInfoSetName(page, PDPageGetAnnot(page, 1), "a", 1);
  // Removal comes last: the loop and the naming above still count from the old first annotation.
  PDPageRemoveAnnot(page, 0);
}

void listAddresses(PDDoc doc) {
  PDDocEnumURL(doc, [](const char*, int32_t, void*) -> BXBool { return true; }, nullptr);
}

void importOwnFDF(PDDoc doc) {
  // The document is both source and target here; exchangeNotes goes through a separate exported
  // one.
  PDDocImportKelDocNotes(doc, doc->kel, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
}

void exchangeNotes(PDDoc doc) {
  const KelDoc fdf = PDDocExportNotes(doc, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
  auto close = onExit([&] { KelDocClose(fdf); });
  PDDocImportKelDocNotes(doc, fdf, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
}

void useBookmarks(PDDoc doc) {
  const PDBookmark first = PDBookmarkGetFirstChild(PDDocGetBookmarkRoot(doc));
  PDBookmarkGetByTitle(first, "b", 1, -1);
  PDBookmarkGetIndent(PDBookmarkAddNewChild(first, "new"));
  PDBookmarkSetOpen(first, false);
  // Destroyed last, since the search, the new child and the open state all go through this
  // bookmark.
  PDBookmarkDestroy(first);
}

void useThreads(PDDoc doc) {
  PDDocFixBeadThreadLinks(doc);
  PDDocBuildBeadArrays(doc);
  PDDocRemoveThread(doc, 0);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  runSteps(data, size, {listAddresses, exchangeNotes, importOwnFDF, useAnnots, useBookmarks, useThreads});
  return 0;
}
