/*
 * Tests whether a document can be linearized, then sets up empty collections and has the
 * classifier fill them. One LinOrdering passes through PDLinStateRec, whose LinRun files the
 * objects and lists each part's collections. Object streams and numbers are still unset on return;
 * KelLinNumberObjects fills them in.
 */
#include "save/linearized/ordering.h"

#include "document/pages/page_tree.h"
#include "save/error_codes.h"
#include "save/linearized/classifier.h"

namespace tovk {

LinOrdering::LinOrdering(uint32_t pageCount, Mode mode) : mode(mode), document(false) {
  const bool all = mode == allCompressed;
  // Even with a count of 0 one collection exists, because firstPage() dereferences pages[0].
  for (uint32_t page = 0; page < std::max(pageCount, 1u); ++page)
    pages.push_back(std::make_unique<LinPageCollection>(all));
  for (int index = 0; index < collectionCount; ++index) {
    // In structureCompressed mode only `structure` is compressible; in allCompressed mode
    // everything here except `thumbnails` is.
    bool compressible = index == structure ? mode != plain : all && index != thumbnails;
    categories.push_back(std::make_unique<LinCollection>(compressible));
  }
}

Vector<LinSORefRec>* LinOrdering::referencesOf(LinCategory category) {
  switch (category) {
    case LinCategory::form: return &formReferences;
    case LinCategory::structure: return &structureReferences;
    case LinCategory::rendition: return &renditionReferences;
    case LinCategory::mediaClip: return &mediaClipReferences;
    default: return nullptr;
  }
}

namespace {

/* Linearization needs an intact page tree: the hint tables locate every page. */
bool hasAllPages(PDDocRec& doc) {
  const int32_t count = PDDocGetNumPages(&doc);
  if (count == 0 || !doc.pagesRoot.indirect || PDPageTreeIsLeaf(doc.pagesRoot)) return false;
  // One page that is unreadable or not indirect rejects the whole document.
  return !unlessDamaged([&] {
    for (int32_t page = 0; page < count; ++page) require(PDPageTreeFindPageObj(doc.pagesRoot, page).indirect);
  });
}

}  // namespace

std::unique_ptr<LinOrdering> PDDocComputeLinearization(PDDocRec& doc, uint32_t compression, KelObj encrypt,
                                                       BXProgressMonitorC& monitor) {
  if (!hasAllPages(doc)) return nullptr;
  // With both flags set, structureCompressed wins.
  auto mode = compression & kPDSaveCompressStructure ? LinOrdering::structureCompressed
              : compression & kPDSaveCompressAll     ? LinOrdering::allCompressed
                                                     : LinOrdering::plain;
  auto ordering = std::make_unique<LinOrdering>(static_cast<uint32_t>(PDDocGetNumPages(&doc)), mode);
  ProgressMonitorScope scope(monitor);
  monitor.ReportError(err::linearizing);
  PDLinStateRec(doc, *ordering, encrypt, compression, monitor).LinRun();
  // LinRun itself edits the document, so the watch must start after it.
  ordering->watch.emplace(doc.kel);
  return ordering;
}

}  // namespace tovk
