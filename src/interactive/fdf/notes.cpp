/* Export and import of annotations ("notes"). A source (the pages of a document, or an FDF document) gives
 * its annotations to a consumer, which copies them into an FDF document or onto pages. */
#include "tovk/pd/notes.h"

#include <algorithm>
#include <span>

#include "document/document.h"
#include "document/progress.h"
#include "interactive/annotations/annotation.h"
#include "interactive/fdf/annot_copier.h"
#include "interactive/handler_list.h"
#include "interactive/object_lists.h"
#include "interactive/replies/replies.h"

namespace tovk {
namespace {

struct Monitor {
  const BXProgressMonitorProcs* procs;
  void* data;
};

// Pop-ups are left out because each is copied along with the annotation that it belongs to.
bool isTransferable(PDAnnot annot) {
  constexpr std::string_view excluded[] = {"Link", "Movie", "Widget", "Popup", "Screen", "Watermark", "3D"};
  return isDict(annot) && !isPageOrCatalog(annot) &&
         std::count(std::begin(excluded), std::end(excluded), atomText(nameOf(annot, atoms::Subtype))) == 0;
}

/* Returns true if the callback `accepts` returns false. A callback that raises does not veto. */
template <class F>
bool isVetoedBy(F&& accepts) {
  // Starting from true is what makes a callback that raises count as consent.
  bool accepted = true;
  ignoreErrors([&] { accepted = accepts(); });
  return !accepted;
}

// The handler of the annotation's subtype is asked first, and the filter only if the handler has
// no objection. A missing handler, procedure or filter counts as consent.
bool mayExport(PDPage page, PDAnnot annot, KelObj copy, PDDocExportFilterProc filter) {
  PDAnnotHandler* handler = PDGetAnnotHandlerByName(PDAnnotGetSubtype(annot));
  if (TOVK_HAS_PROC(handler, CanExport) &&
      isVetoedBy([&] { return handler->CanExport(handler, annot, copy); }))
    return false;
  return !filter || !isVetoedBy([&] { return filter(PDPageGetDoc(page), page, annot, copy); });
}

bool mayImport(PDPage page, KelObj copy, PDDocImportFilterProc filter) {
  const PDDoc doc = PDPageGetDoc(page);
  // The handler is chosen by the copy's own subtype. At this point the copy exists in the target
  // document but is not yet on the page.
  PDAnnotHandler* handler = PDGetAnnotHandlerByName(PDAnnotGetSubtype(copy));
  if (TOVK_HAS_PROC(handler, CanImport) &&
      isVetoedBy([&] { return handler->CanImport(handler, doc, page, copy); }))
    return false;
  return !filter || !isVetoedBy([&] { return filter(doc, page, copy); });
}

/* Returns `annots` in order, with repeated references to one annotation removed. */
template <class Annots>
Vector<PDAnnot> withoutRepeats(const Annots& annots) {
  // The list [A, B, A] becomes [A, B]. With the repeat left in, A would be copied twice, and
  // chooseNames would take its second occurrence for a duplicate name.
  Vector<PDAnnot> list;
  Visited listed;
  for (PDAnnot annot : annots) {
    if (listed.first(annot)) list.push_back(annot);
  }
  return list;
}

// Calls to copy and take must alternate: the copier can undo only its latest copy, so a second
// copy made in between could no longer be told apart from the one to discard.
class CPDAnnotConsumer {
 public:
  /* `source` is null when the annotations come from an FDF document. */
  CPDAnnotConsumer(PDDoc source, KelDoc destination) : copier(source, destination) {}
  virtual ~CPDAnnotConsumer() = default;

  /* Copies an annotation that belongs on the page with index `page`. The caller then passes the copy to
   * take(), or calls copier.discardLastCopy(). */
  virtual AnnotCopy copy(PDAnnot annot, int32_t page) = 0;
  virtual void take(const AnnotCopy& copy) = 0;

  CPDAnnotCopier copier;
};

/* Appends the copies to the Annots array of an FDF document. */
class CFDFPDAnnotConsumer final : public CPDAnnotConsumer {
 public:
  CFDFPDAnnotConsumer(PDDoc source, KelObj annots)
      : CPDAnnotConsumer(source, KelObjGetDoc(annots)), annots_(annots) {}

  AnnotCopy copy(PDAnnot annot, int32_t page) override { return copier.CopyToFDF(annot, page); }

  void take(const AnnotCopy& copy) override {
    append(annots_, copy.annot);
    // The pop-up is listed as well, but an import passes over it in the list and reaches it
    // through its annotation's Popup entry.
    if (!isNull(copy.popup)) append(annots_, copy.popup);
  }

 private:
  KelObj annots_;
};

/* Collects the copies and puts them on the pages in `Finish`, so that a failed copy leaves the pages as they
 * were. */
class CPDDocPDAnnotConsumer final : public CPDAnnotConsumer {
 public:
  CPDDocPDAnnotConsumer(PDDoc doc, PDDoc source, PDDocImportFilterProc filter)
      : CPDAnnotConsumer(source, doc->kel), doc_(doc), filter_(filter) {
    // Listeners hear of the import before anything is copied; `Finish` sends the matching notice
    // at the end.
    BXNotifyDocWillImportAnnots(doc);
  }

  AnnotCopy copy(PDAnnot annot, int32_t page) override { return copier.CopyToDoc(doc_, annot, page); }

  void take(const AnnotCopy& copy) override {
    // A refused copy is destroyed at once, while it is still the copier's latest. Accepted ones
    // wait in byPage_.
    if (!mayImport(AcquiredPDPage(doc_, copy.page), copy.annot, filter_)) return copier.discardLastCopy();
    byPage_[copy.page].push_back(copy);
    // Three annotations of which one has a pop-up count as 4.
    count_ += isNull(copy.popup) ? 1 : 2;
  }

  /* Returns the number of annotations and pop-ups. Raises the first error after trying every page. */
  int32_t Finish() {
    BXErrorCode firstError = 0;
    for (const auto& entry : byPage_) {
      // Each page is tried separately, so an error on one does not keep the copies off the others.
      // The map is ordered by page index, so the error kept is that of the lowest failing page.
      const BXErrorCode error = attempt([&] {
        const AcquiredPDPage page(doc_, entry.first);
        for (const AnnotCopy& copy : entry.second) place(page, copy);
      });
      if (!firstError) firstError = error;
    }
    // Listeners are told even when a page failed, which is why the error is raised only
    // afterwards.
    BXNotifyDocDidImportAnnots(doc_);
    raiseIf(firstError);
    return count_;
  }

 private:
  static void place(PDPage page, const AnnotCopy& copy) {
    // The copier left the parent's name in IRT as a string. It is saved here, before the entry
    // goes, and the real link is made from it once the annotation is on the page.
    const String parentName(stringBytes(KelDictGet(copy.annot, atoms::IRT)));
    KelDictRemove(copy.annot, atoms::IRT);
    if (!isNull(copy.popup)) PDPageAddAnnot(page, kPDAfterLast, copy.popup);
    PDPageAddAnnot(page, kPDAfterLast, copy.annot);
    if (parentName.empty()) return;
    PDPageAnnotInfoSetParentByName(page, copy.annot, parentName.data(),
                                   static_cast<int32_t>(parentName.size()));
  }

  PDDoc doc_;
  PDDocImportFilterProc filter_;
  Map<int32_t, Vector<AnnotCopy>> byPage_;
  int32_t count_ = 0;
};

// When there is a selection, it must have an entry for each index below pageCount.
struct PageSource {
  PDDoc doc;
  int32_t pageCount;
  const PDPageAnnotList* selection; /* null: all annotations */
  PDDocExportFilterProc filter;
  Monitor monitor;
};

void copyFromPages(const PageSource& source, CPDAnnotConsumer& consumer) {
  // The maximum is the last page index, so 5 pages run from 0 to 4. The lower bound of 0 covers a
  // document without pages.
  ProgressScope progress(source.monitor.procs, source.monitor.data, std::max(source.pageCount - 1, 0));
  for (int32_t index = 0; index < source.pageCount; ++index) {
    const PDPageAnnotList* chosen = source.selection ? &source.selection[index] : nullptr;
    // A page with nothing selected is neither acquired nor reported as progress. From here on
    // count is positive, so a null list is an error and the cast to size_t below cannot wrap.
    if (chosen && chosen->count <= 0) continue;
    require(!chosen || chosen->annots);
    const AcquiredPDPage page(source.doc, index);
    progress.step(index);
    const Vector<PDAnnot> annots =
        chosen ? withoutRepeats(std::span(chosen->annots, static_cast<size_t>(chosen->count)))
               : withoutRepeats(elementsOf(KelDictGet(PDPageGetKelObj(page), atoms::Annots)));
    // The names for the whole page are settled before its first copy, because a reply may come
    // before its parent in the list.
    consumer.copier.chooseNames(annots);
    for (PDAnnot annot : annots) {
      if (!isTransferable(annot)) continue;
      const AnnotCopy copy = consumer.copy(annot, index);
      // The export filter runs after the copying because it is given both the original and the
      // copy.
      if (mayExport(page, annot, copy.annot, source.filter))
        consumer.take(copy);
      else
        consumer.copier.discardLastCopy();
    }
  }
}

/* Annotations for pages from `pageCount` on are skipped. */
void copyFromFDF(KelDoc fdf, int32_t pageCount, Monitor monitor, CPDAnnotConsumer& consumer) {
  const KelObj dict = entryOf(KelDocGetRoot(fdf), atomFromText("FDF"));
  const Vector<PDAnnot> annots = withoutRepeats(elementsOf(entryOf(dict, atoms::Annots)));
  // Progress counts annotations here, not pages: 3 annotations report 1, 2 and 3, including those
  // that are skipped.
  ProgressScope progress(monitor.procs, monitor.data, static_cast<int32_t>(annots.size()));
  consumer.copier.chooseNames(annots);
  int32_t done = 0;
  for (PDAnnot annot : annots) {
    // A missing or non-integer Page gives -1, which the range test below rejects.
    const int32_t page = asInteger(entryOf(annot, atoms::Page)).value_or(-1);
    if (isTransferable(annot) && page >= 0 && page < pageCount) consumer.take(consumer.copy(annot, page));
    progress.step(++done);
  }
}

KelObj newFileIDs(PDDoc doc, KelDoc fdf) {
  const KelObj ids = KelNewArray(fdf, false, 2);
  for (int32_t which = 0; which < 2; ++which) {
    uint8_t bytes[256];
    const int32_t length = PDDocGetID(doc, which, bytes, sizeof bytes);
    // The length is passed along because an ID is binary data and may contain zero bytes.
    const KelObj id = KelNewString(fdf, false, reinterpret_cast<const char*>(bytes), length);
    KelStringSetHexFlag(id, true);
    append(ids, id);
  }
  return ids;
}

KelDoc exportNotes(const PageSource& source, int32_t* count) {
  const KelDoc fdf = KelDocCreate(0);
  // On failure the half-built FDF document is closed; on success it belongs to the caller.
  auto close = onFailure([&] { KelDocClose(fdf); });
  BXNotifyDocWillExportAnnots(source.doc);
  const KelObj dict = KelNewDict(fdf, false, 2);
  KelDictPutKeyString(KelDocGetRoot(fdf), "FDF", dict);
  const KelObj annots = ensureArray(dict, atoms::Annots);
  CFDFPDAnnotConsumer consumer(source.doc, annots);
  copyFromPages(source, consumer);
  // The count is that of the array, so pop-ups are included.
  if (count) *count = KelArrayLength(annots);
  KelDictPut(dict, atoms::ID, newFileIDs(source.doc, fdf));
  BXNotifyDocDidExportAnnots(source.doc);
  return fdf;
}

// Raises transferNotPermitted for any answer other than a plain grant.
void requireTransfer(PDDoc doc, int32_t operation) {
  require(PDDocPermRequest(&checked(doc), kPDPermObjAnnotation, operation, nullptr) == kPDPermGranted,
          err::transferNotPermitted);
}

}  // namespace
}  // namespace tovk

using namespace tovk;

KelDoc PDDocExportNotes(PDDoc doc, void*, void*, const BXProgressMonitorProcs* monitor, void* monitorData,
                        PDDocExportFilterProc filter, int32_t* count) {
  return edge([&] {
    return exportNotes({doc, PDDocGetNumPages(doc), nullptr, filter, {monitor, monitorData}}, count);
  });
}

KelDoc PDDocExportSomeNotes(PDDoc doc, void*, void*, const BXProgressMonitorProcs* monitor, void* monitorData,
                            PDDocExportFilterProc filter, const PDPageAnnotList* selection, int32_t* count) {
  return edge([&] {
    require(selection);
    return exportNotes({doc, PDDocGetNumPages(doc), selection, filter, {monitor, monitorData}}, count);
  });
}

int32_t PDDocImportNotes(PDDoc doc, PDDoc source, const BXProgressMonitorProcs* monitor, void* monitorData,
                         PDDocImportFilterProc filter) {
  return edge([&] {
    // Both permissions are checked before the consumer is made, because its constructor already
    // announces the import.
    requireTransfer(source, kPDPermOprExport);
    requireTransfer(doc, kPDPermOprImport);
    CPDDocPDAnnotConsumer consumer(doc, source, filter);
    // Pages are matched by index, so of 10 source pages only the first 4 are read for a target
    // with 4.
    const int32_t pageCount = std::min(PDDocGetNumPages(doc), PDDocGetNumPages(source));
    copyFromPages({source, pageCount, nullptr, nullptr, {monitor, monitorData}}, consumer);
    return consumer.Finish();
  });
}

int32_t PDDocImportKelDocNotes(PDDoc doc, KelDoc fdf, void*, void*, void*,
                               const BXProgressMonitorProcs* monitor, void* monitorData,
                               PDDocImportFilterProc filter) {
  return edge([&] {
    require(fdf);
    requireTransfer(doc, kPDPermOprImport);
    // The null source tells the copier that these annotations come from an FDF document:
    // appearances are then copied for all subtypes, and duplicate names are kept.
    CPDDocPDAnnotConsumer consumer(doc, nullptr, filter);
    copyFromFDF(fdf, PDDocGetNumPages(doc), {monitor, monitorData}, consumer);
    return consumer.Finish();
  });
}
