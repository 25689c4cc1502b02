/* Inserting pages, in three phases: checks, which change nothing; the copy, which is rolled back when it
 * fails; and the completion, whose errors are raised with the pages in place. */
#include "document/catalog.h"
#include "document/host_text.h"
#include "document/jbig2_dictionaries.h"
#include "document/pages/page_labels.h"
#include "document/pages/page_tree.h"
#include "document/read_ahead.h"
#include "editing/error_codes.h"
#include "editing/merge/named_destinations.h"
#include "editing/merge/navigation.h"
#include "editing/merge/page_transfer.h"
#include "editing/merge/structure.h"
#include "objects/accessors.h"
#include "support/clock.h"
#include "support/notifications.h"
#include "tovk/pd/bookmarks.h"
#include "tovk/pd/merging.h"

namespace tovk {
namespace {

void PDDocCopyInfoForInsert(PDDoc target, PDDoc source) {
  for (const char* key : {"Title", "Subject", "Author", "Creator", "Producer"}) {
    const std::string_view stored = stringBytes(entryOf(KelDocGetInfoDict(source->kel), atomFromText(key)));
    const String value(stored);
    if (!value.empty()) PDDocSetInfo(target, key, value.data(), static_cast<int32_t>(value.size()));
  }
  BXTimeRec now = {};
  BXGetLocalTimeRec(&now);
  char date[64];
  PDFormatDateString(now, date, sizeof date);
  for (const char* key : {"CreationDate", "ModDate"})
    PDDocSetInfo(target, key, date, static_cast<int32_t>(std::string_view(date).size()));
}

void PDDocSetMarkInfoFlag(PDDoc doc, BXAtom key, bool value) {
  putBoolean(ensureDictEntry(doc->catalog, atoms::MarkInfo), key, value);
}

class Insertion {
 public:
  Insertion(const PDInsertPagesRec& request, const MergeMonitor& monitor)
      : request_(request),
        monitor_(monitor),
        target_(request.doc),
        source_(request.source),
        context_(target_, source_),
        after_(request.insertAfter),
        pagesBefore_(PDDocGetNumPages(target_)),
        count_(request.sourceLast - request.sourceFirst + 1) {
    context_.wholeDocument = request.flags & kPDInsertAll;
  }

  void run() {
    {
      const ProgressScope progress(monitor_.procs, monitor_.data, duration());
      BXNotifyDocWillInsertPages(target_, after_, source_, request_.sourceFirst, request_.sourceLast);
      BXNotifyDocWillInsertPagesEx(&request_);
      error_ = attempt([&] { copyEverything(); });
      target_->pageCount = -1;
      if (error_ && attempt([&] { rollBack(); })) error_ = err::rollbackFailed;
    }
    PDDocRenumberPageRecords(target_);
    if (inserted_ > 0) complete();
    announce();
    if (error_) BXRaise(error_);
  }

 private:
  bool wants(uint16_t flag) const { return request_.flags & flag; }

  int32_t duration() const {
    return count_ + preparationSteps + 1 + wants(kPDInsertBookmarks) + wants(kPDInsertThreads) +
           2 * wants(kPDInsertAll);
  }

  /* From the last to the first, each to the same index. */
  void copyPages() {
    Vector<KelObj> pages; /* found first: a document that is inserted into itself shifts */
    for (int32_t index = request_.sourceLast; index >= request_.sourceFirst; --index)
      pages.push_back(PDPageTreeFindPageObj(source_->pagesRoot, index));
    for (KelObj page : pages) {
      const KelObj copy = context_.copyPage(page);
      const PDPageInheritedBoxes boxes = PDPageGetInheritedBoxes(page);
      if (context_.targetWasEmpty && inserted_ == 0)
        KelDictPutRect(target_->kel, target_->pagesRoot, atoms::MediaBox, &boxes.mediaBox);
      PDPageTreeInsertPage(target_->kel, target_->pagesRoot, copy, after_);
      target_->pageCount = -1;
      ++inserted_;
      PDPageSetInheritedBoxes(target_, copy, boxes);
      monitor_.step(preparationSteps + inserted_ - 1);
      if (monitor_.cancelled()) break;
    }
    if (inserted_ < count_) context_.wholeDocument = false;
  }

  void copyEverything() {
    recountSourcePages(source_);
    for (int32_t step = 1; step <= preparationSteps; ++step) monitor_.step(step);
    copyPages();
    context_.copyOptionalContent(wants(kPDInsertAll) && after_ == pagesBefore_ - 1);
    int32_t step = count_ + preparationSteps;
    if (wants(kPDInsertBookmarks)) {
      keepFirstError(deferredError_, [&] { PDMergeBookmarks(context_); });
      monitor_.step(step++);
    }
    if (wants(kPDInsertThreads)) {
      keepFirstError(deferredError_, [&] { PDMergeThreads(context_); });
      monitor_.step(step++);
    }
    if (wants(kPDInsertAll)) renames_ = PDMergeNamedDests(context_);
    if (context_.targetWasEmpty) {
      PDDocCopyInfoForInsert(target_, source_);
      monitor_.step(step++);
    }
    context_.resolvePageRefs();
    context_.dropStructureKeys();
    monitor_.step(step);
    raiseVersionToSource(target_, source_);
  }

  /* Nobody was told of the new pages, and labels and structure do not know them yet. */
  void rollBack() {
    for (; inserted_ > 0; --inserted_) PDPageTreeRemovePage(target_, after_ + inserted_);
    target_->pageCount = -1;
    if (context_.createdThreads) KelDictRemove(target_->catalog, atoms::Threads);
    if (isNull(context_.createdBookmark)) return;
    if (context_.targetWasEmpty)
      KelDictRemove(target_->catalog, atoms::Outlines);
    else
      PDBookmarkDestroy(context_.createdBookmark);
  }

  void complete() {
    keepFirstError(error_, [&] { PDDocShiftPageLabelsForInsert(target_, after_, inserted_); });
    if (!error_) {
      keepFirstError(error_, [&] { PDStructMergeTrees(context_); });
      keepFirstError(error_, [&] { PDMergeFixDestRefs(context_, renames_, after_ + 1, inserted_); });
    }
    if (!error_) error_ = attempt([&] { mergeArrivedFonts(target_, after_ + 1, inserted_, monitor_); });
    if (!error_) error_ = deferredError_;
    keepFirstError(error_, [&] { updateMarkInfo(); });
  }

  void updateMarkInfo() {
    const bool tagged = PDDocIsTagged(source_);
    if (tagged && context_.targetWasEmpty) PDDocSetMarkInfoFlag(target_, atoms::Marked, true);
    if (!tagged && PDDocIsTagged(target_)) PDDocSetMarkInfoFlag(target_, atoms::Marked, false);
    if (asBoolean(entryOf(dictOf(source_->catalog, atoms::MarkInfo), atoms::UserProperties)).value_or(false))
      PDDocSetMarkInfoFlag(target_, atoms::UserProperties, true);
  }

  void announce() {
    request_.sourceLast = request_.sourceFirst + inserted_ - 1;
    request_.error = error_;
    BXNotifyDocDidInsertPages(target_, after_, source_, request_.sourceFirst, request_.sourceLast, error_);
    BXNotifyDocDidInsertPagesEx(&request_);
    BXNotifyDocDidChangePages(target_, kPDPagesInserted, after_, pagesBefore_ + inserted_, error_);
    keepFirstError(error_, [&] {
      if (context_.targetWasEmpty && inserted_ > 0 && inserted_ < PDDocGetNumPages(source_))
        PDDocOptimizeJBIG2DictionariesForPages(target_, nullptr, after_ + 1, after_ + inserted_, false);
    });
    BXNotifyDocDidChangeThumbs(target_);
  }

  PDInsertPagesRec request_;
  const MergeMonitor monitor_;
  const PDDoc target_;
  const PDDoc source_;
  PDMergeCtx context_;
  const int32_t after_;
  const int32_t pagesBefore_;
  const int32_t count_;
  int32_t inserted_ = 0;
  PDMergeDestRenames renames_;
  BXErrorCode error_ = 0;
  BXErrorCode deferredError_ = 0; /* of bookmarks or threads, which do not stop the insertion */
};

/* Checks the page numbers of a request, and resolves those that stand for "last" and "all". */
void resolveRange(PDInsertPagesRec& request, int32_t startPage, int32_t numPages) {
  request.sourceLast = kPDLastPage;
  if (request.flags & kPDInsertAll) {
    request.flags |= kPDInsertBookmarks;
  } else {
    require(startPage >= 0 &&
            (numPages == kPDAllPages || (numPages > 0 && numPages <= INT32_MAX - startPage)));
    request.sourceFirst = startPage;
    if (numPages != kPDAllPages) request.sourceLast = startPage + numPages - 1;
  }
  int32_t sourcePages = 0;
  PDDocCheckPageRange(request.source, &request.sourceFirst, &request.sourceLast, &sourcePages);
  const int32_t pages = PDDocGetNumPages(request.doc);
  require(request.sourceLast - request.sourceFirst < INT32_MAX - pages, err::tooManyPages);
  if (request.insertAfter == kPDLastPage) request.insertAfter = pages - 1;
  require(request.insertAfter >= kPDBeforeFirstPage && request.insertAfter < pages);
}

}  // namespace
}  // namespace tovk

using namespace tovk;

void PDDocInsertPages(PDDoc target, int32_t insertAfter, PDDoc source, int32_t startPage, int32_t numPages,
                      uint16_t flags, const BXProgressMonitorProcs* monitor, void* monitorData,
                      BXCancelProc cancel, void* cancelData) {
  edge([&] {
    PDDocReleaseLinFileRec(&checked(target));
    PDDocReleaseLinFileRec(&checked(source));
    PDDocRequirePerm(target, kPDPermObjPage, kPDPermOprInsert);
    checkPageSource(target, source);
    PDPageTreePrepareChange(target);
    PDInsertPagesRec request = {sizeof request, target, insertAfter, source, 0, 0, flags, 0};
    resolveRange(request, startPage, numPages);
    checkRoomForPages(target, source, request.sourceLast - request.sourceFirst + 1);
    const MergeMonitor client = {monitor, monitorData, cancel, cancelData};
    if (prepareFontMerging(target, client)) Insertion(request, client).run();
  });
}
