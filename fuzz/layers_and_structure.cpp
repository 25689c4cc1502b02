/* Reads and edits the optional content and the logical structure of a document. */
#include "open_document.h"
#include "optional_content/lists.h"
#include "optional_content/values.h"
#include "text/structure/alt_text.h"
#include "text/structure/element_points.h"
#include "text/structure/standard_types.h"
#include "tovk/pdoc.h"
#include "tovk/pds.h"

using namespace tovk;

namespace {

// Six steps change one open document in turn, so each sees what the ones before it left. The
// structure is read before it is edited, and the layers are switched before the first page and
// then the whole document are flattened. Deleting the page comes last, because readStructure,
// editStructure, switchLayers and flattenPage each acquire page 0.
void switchLayers(PDDoc doc) {
  const PDOCContext context = PDDocGetOCContext(doc);
  PDDocOCPropertiesToVYS(doc);
  PDOCContextApplyAutoStateChanges(context, PDDocGetOCConfig(doc), atoms::Print);
  const Owned<PDOCG> groups(PDPageGetOCGs(AcquiredPDPage(doc, 0)));
  // The call below gets no count, so the null entry marks the end of the list.
  const PDOCMD memberships[] = {PDOCMDFindOrCreate(doc, groups.get(), kPDOCAnyOff), nullptr};
  PDOCMDsMakeContentVisible(memberships, context);
  // The span only views the items that groups owns, so groups has to stay alive while used is
  // read.
  const std::span<const PDOCG> used = itemsOf<PDOCG>(groups.get());
  if (used.size() < 2) return;
  // The second group takes the place of the first before the first is destroyed, which is why
  // fewer than two groups end the step.
  PDDocReplaceOCG(used[0], used[1]);
  PDOCGDestroy(used[0]);
}

void flattenPage(PDDoc doc) { PDPageFlattenOC(AcquiredPDPage(doc, 0), PDDocGetOCContext(doc)); }
void flattenDocument(PDDoc doc) { PDDocFlattenOC(doc, nullptr); }

void readStructure(PDDoc doc) {
  const WXERoleMap roles(doc);
  PDDocEnumElementsWithUserProperties(doc, [](KelObj, KelObj, void*) -> BXBool { return true; }, nullptr);
  const AcquiredPDPage page(doc, 0);
  const TextHolder alt(WXEGetAltTextAtPoint(page, 0, 0));
  PDEContainer container;
  PDSElementGetFirstPage(PDPageFindElementAtPoint(page, 0, 0), nullptr, nullptr, &container);
}

void editStructure(PDDoc doc) {
  KelObj root, first, added;
  PDDocCreateStructTreeRoot(doc, &root);
  PDSElementCreate(doc, &added);
  PDSTreeRootGetKid(root, 0, &first);
  // The new element takes the place of the root's first kid and then receives that kid as its own,
  // so root, first becomes root, added, first.
  PDSTreeRootReplaceKid(root, first, added);
  PDSElementInsertKid(added, first, kPDSAfterLast);
  PDSElementInsertOBJAsKid(added, PDPageGetKelObj(AcquiredPDPage(doc, 0)), first, kPDSBeforeFirst);
}

void deleteFirstPage(PDDoc doc) { PDDocDeletePages(doc, 0, 0, nullptr, nullptr); }

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  runSteps(data, size,
           {readStructure, editStructure, switchLayers, flattenPage, flattenDocument, deleteFirstPage});
  return 0;
}
