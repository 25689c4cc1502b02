/* Export and import of notes. The annotations come from the pages of a document or from an FDF document, and
 * go to an FDF document or, through `Import`, onto pages. */
#include "tovk/pd/notes.h"

#include <functional>

#include "document/document.h"
#include "document/progress.h"
#include "interactive/annotations/annotation.h"
#include "interactive/fdf/annot_copier.h"
#include "interactive/handler_list.h"
#include "interactive/replies/replies.h"

namespace tovk {
namespace {

struct Monitor {
  const BXProgressMonitorProcs* procs;
  void* data;
};

bool canTravel(PDAnnot annot) {
  constexpr std::string_view excluded[] = {"Link", "Movie", "Widget", "Popup", "Screen", "Watermark", "3D"};
  return isDict(annot) &&
         std::count(std::begin(excluded), std::end(excluded), atomText(nameOf(annot, atoms::Subtype))) == 0;
}

/* A procedure that raises does not object. */
template <class F>
bool isVetoedBy(F&& accepts) {
  bool accepted = true;
  ignoreErrors([&] { accepted = accepts(); });
  return !accepted;
}

bool mayExport(PDPage page, PDAnnot annot, KelObj copy, PDDocExportFilterProc filter) {
  PDAnnotHandler* handler = PDGetAnnotHandlerByName(PDAnnotGetSubtype(annot));
  if (TOVK_HAS_PROC(handler, CanExport) &&
      isVetoedBy([&] { return handler->CanExport(handler, annot, copy); }))
    return false;
  return !filter || !isVetoedBy([&] { return filter(PDPageGetDoc(page), page, annot, copy); });
}

bool mayImport(PDPage page, KelObj copy, PDDocImportFilterProc filter) {
  const PDDoc doc = PDPageGetDoc(page);
  PDAnnotHandler* handler = PDGetAnnotHandlerByName(PDAnnotGetSubtype(copy));
  if (TOVK_HAS_PROC(handler, CanImport) &&
      isVetoedBy([&] { return handler->CanImport(handler, doc, page, copy); }))
    return false;
  return !filter || !isVetoedBy([&] { return filter(doc, page, copy); });
}

Vector<PDAnnot> listOf(KelObj array) {
  Vector<PDAnnot> annots;
  for (PDAnnot annot : elementsOf(array)) annots.push_back(annot);
  return annots;
}

int32_t objectCount(const AnnotCopy& copy) { return isNull(copy.popup) ? 1 : 2; }

struct PageSource {
  PDDoc doc;
  int32_t pageCount;
  const PDPageAnnotList* selection; /* null: all annotations */
  PDDocExportFilterProc filter;
  Monitor monitor;
};

/* Gives `take` the copy of each annotation that may leave its page. */
void copyFromPages(const PageSource& source, CPDAnnotCopier& copier,
                   const std::function<void(const AnnotCopy&)>& take) {
  ProgressScope progress(source.monitor.procs, source.monitor.data, std::max(source.pageCount - 1, 0));
  for (int32_t index = 0; index < source.pageCount; ++index) {
    const PDPageAnnotList* chosen = source.selection ? &source.selection[index] : nullptr;
    if (chosen && chosen->count <= 0) continue;
    require(!chosen || chosen->annots);
    const AcquiredPDPage page(source.doc, index);
    progress.step(index);
    const Vector<PDAnnot> annots = chosen ? Vector<PDAnnot>(chosen->annots, chosen->annots + chosen->count)
                                          : listOf(KelDictGet(PDPageGetKelObj(page), atoms::Annots));
    copier.chooseNames(annots);
    for (PDAnnot annot : annots) {
      if (!canTravel(annot)) continue;
      const AnnotCopy copy = copier.CopyAnnot(annot, index);
      putInteger(copy.annot, atoms::Page, index);
      if (mayExport(page, annot, copy.annot, source.filter))
        take(copy);
      else
        copier.discardLastCopy();
    }
  }
}

KelObj newFileIDs(PDDoc doc, KelDoc fdf) {
  const KelObj ids = KelNewArray(fdf, false, 2);
  for (int32_t which = 0; which < 2; ++which) {
    uint8_t bytes[256];
    const int32_t length = PDDocGetID(doc, which, bytes, sizeof bytes);
    const KelObj id = KelNewString(fdf, false, reinterpret_cast<const char*>(bytes), length);
    KelStringSetHexFlag(id, true);
    append(ids, id);
  }
  return ids;
}

KelDoc exportNotes(const PageSource& source, int32_t* count) {
  const KelDoc fdf = KelDocCreate(0);
  auto close = onFailure([&] { KelDocClose(fdf); });
  BXNotifyDocWillExportAnnots(source.doc);
  const KelObj dict = KelNewDict(fdf, false, 2);
  KelDictPutKeyString(KelDocGetRoot(fdf), "FDF", dict);
  const KelObj annots = ensureArray(dict, atoms::Annots, false);
  CPDAnnotCopier copier(source.doc, fdf);
  copyFromPages(source, copier, [&](const AnnotCopy& copy) {
    append(annots, copy.annot);
    if (!isNull(copy.popup)) append(annots, copy.popup);
  });
  if (count) *count = KelArrayLength(annots);
  KelDictPut(dict, atoms::ID, newFileIDs(source.doc, fdf));
  BXNotifyDocDidExportAnnots(source.doc);
  return fdf;
}

/* Collects copies and places them at the end, so that a failed copy leaves the pages as they were. */
class Import {
 public:
  Import(PDDoc doc, PDDoc source, PDDocImportFilterProc filter)
      : doc_(doc), filter_(filter), copier_(source, doc->kel) {
    BXNotifyDocWillImportAnnots(doc);
  }

  CPDAnnotCopier& copier() { return copier_; }

  /* Takes the copier's last copy. */
  void offer(const AnnotCopy& copy) {
    KelDictRemove(copy.annot, atoms::Page);
    resolvePageIndexes(copy.annot, doc_, resolved_);
    if (!mayImport(AcquiredPDPage(doc_, copy.page), copy.annot, filter_)) {
      resolved_ = {}; /* the numbers of its objects will be used again */
      return copier_.discardLastCopy();
    }
    byPage_[copy.page].push_back(copy);
    count_ += objectCount(copy);
  }

  int32_t Finish() {
    BXErrorCode firstError = 0;
    for (const auto& entry : byPage_) {
      const BXErrorCode error = attempt([&] {
        const AcquiredPDPage page(doc_, entry.first);
        for (const AnnotCopy& copy : entry.second) place(page, copy);
      });
      if (!firstError) firstError = error;
    }
    BXNotifyDocDidImportAnnots(doc_);
    require(!firstError, firstError);
    return count_;
  }

 private:
  static void place(PDPage page, const AnnotCopy& copy) {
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
  CPDAnnotCopier copier_;
  Visited resolved_;
  Map<int32_t, Vector<AnnotCopy>> byPage_;
  int32_t count_ = 0;
};

void copyFromFDF(KelDoc fdf, int32_t pageCount, Monitor monitor, Import& importer) {
  const KelObj dict = entryOf(KelDocGetRoot(fdf), atomFromText("FDF"));
  const Vector<PDAnnot> annots = listOf(entryOf(dict, atoms::Annots));
  ProgressScope progress(monitor.procs, monitor.data, static_cast<int32_t>(annots.size()));
  importer.copier().chooseNames(annots);
  int32_t done = 0;
  for (PDAnnot annot : annots) {
    const int32_t page = asInteger(entryOf(annot, atoms::Page)).value_or(-1);
    if (canTravel(annot) && page >= 0 && page < pageCount)
      importer.offer(importer.copier().CopyAnnot(annot, page));
    progress.step(++done);
  }
}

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
    requireTransfer(source, kPDPermOprExport);
    requireTransfer(doc, kPDPermOprImport);
    Import importer(doc, source, filter);
    const int32_t pageCount = std::min(PDDocGetNumPages(doc), PDDocGetNumPages(source));
    copyFromPages({source, pageCount, nullptr, nullptr, {monitor, monitorData}}, importer.copier(),
                  [&](const AnnotCopy& copy) { importer.offer(copy); });
    return importer.Finish();
  });
}

int32_t PDDocImportKelDocNotes(PDDoc doc, KelDoc fdf, void*, void*, void*,
                               const BXProgressMonitorProcs* monitor, void* monitorData,
                               PDDocImportFilterProc filter) {
  return edge([&] {
    require(fdf);
    requireTransfer(doc, kPDPermOprImport);
    Import importer(doc, nullptr, filter);
    copyFromFDF(fdf, PDDocGetNumPages(doc), {monitor, monitorData}, importer);
    return importer.Finish();
  });
}
