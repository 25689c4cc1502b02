/* Inserts pages of one document (the source) into another (the target), in three phases. The checks change
 * nothing. The copying is rolled back when it fails. The completion updates the rest of the target; if it
 * raises, the pages stay inserted. */
#include "editing/merge/insertion.h"

#include "document/catalog.h"
#include "document/host_text.h"
#include "document/jbig2_dictionaries.h"
#include "document/pages/page_labels.h"
#include "document/pages/page_tree.h"
#include "document/read_ahead.h"
#include "editing/error_codes.h"
#include "editing/merge/bookmarks.h"
#include "editing/merge/field_kids.h"
#include "editing/merge/named_destinations.h"
#include "editing/merge/page_transfer.h"
#include "editing/merge/structure.h"
#include "editing/merge/threads.h"
#include "editing/optimize/font_merging.h"
#include "objects/accessors.h"
#include "objects/lifetime.h"
#include "support/notifications.h"
#include "support/time/clock.h"
#include "tovk/pd/merging.h"

namespace tovk {
namespace {

void PDDocCopyInfoForInsert(PDDoc target, PDDoc source) {
  for (const char* key : {"Title", "Subject", "Author", "Creator", "Producer"}) {
    const int32_t length = PDDocGetInfo(source, key, nullptr, 0);
    String value(static_cast<size_t>(length), '\0');
    PDDocGetInfo(source, key, value.data(), length + 1);
    if (length > 0) PDDocSetInfo(target, key, value.data(), length);
  }
  BXTimeRec now = {};
  BXGetLocalTimeRec(&now);
  char date[64];
  PDFormatDateString(now, date, sizeof date);
  for (const char* key : {"CreationDate", "ModDate"})
    PDDocSetInfo(target, key, date, static_cast<int32_t>(std::string_view(date).size()));
}

void PDDocSetMarkInfoFlag(PDDoc doc, BXAtom key, bool value) {
  putBoolean(ensureDict(doc->catalog, atoms::MarkInfo), key, value);
}

struct AnnouncedInsertion : DocumentPart {
  PDMergeCtx* context = nullptr;
};

PDMergeCtx*& announcedContextOf(PDDoc target) { return documentPart<AnnouncedInsertion>(*target).context; }

class Insertion {
 public:
  Insertion(const PDInsertPagesRec& request, const ProgressProcs& monitor)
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
      const ProgressScope progress(monitor_.monitor, monitor_.monitorData, duration());
      BXNotifyDocWillInsertPages(target_, after_, source_, request_.sourceFirst, request_.sourceLast);
      BXNotifyDocWillInsertPagesEx(&request_);
      error_ = attempt([&] { copyEverything(); });
      target_->pageCount = -1;
      if (error_ && attempt([&] { PDMergeRollback(); })) error_ = err::rollbackFailed;
    }
    PDDocRenumberPageRecords(target_, after_ + 1);
    if (!pages_.empty()) complete();
    announce();
    raiseIf(error_);
  }

 private:
  bool wants(uint16_t flag) const { return request_.flags & flag; }

  int32_t duration() const {
    return count_ + preparationSteps + 1 + wants(kPDInsertBookmarks) + wants(kPDInsertThreads) +
           2 * wants(kPDInsertAll);
  }

  int32_t inserted() const { return static_cast<int32_t>(pages_.size()); }

  /* Copies the pages from last to first, inserting each at the same index. */
  void PDDocCopyPagesForInsert() {
    Vector<KelObj> originals; /* collected first: inserting a document into itself shifts its pages */
    for (int32_t index = request_.sourceLast; index >= request_.sourceFirst; --index)
      originals.push_back(PDPageTreeFindPageObj(source_->pagesRoot, index));
    pages_.reserve(originals.size());
    for (KelObj page : originals) {
      const KelObj copy = context_.copyPage(page);
      const PDPageInheritedBoxes boxes = PDPageGetInheritedBoxes(page);
      if (context_.targetWasEmpty && pages_.empty())
        putBox(target_, target_->pagesRoot, atoms::MediaBox, boxes.mediaBox);
      PDPageTreeInsertPage(target_->kel, target_->pagesRoot, copy, after_);
      target_->pageCount = -1;
      pages_.push_back(copy);
      PDPageSetInheritedBoxes(target_, copy, boxes);
      monitor_.step(preparationSteps + inserted() - 1);
      if (monitor_.cancelled()) break;
    }
    if (inserted() < count_) context_.wholeDocument = false;
  }

  void copyEverything() {
    prepareSource(source_, monitor_);
    PDDocCopyPagesForInsert();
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
    context_.PDMergeResolvePageRefs();
    dropMissingKids(context_);
    context_.dropStructureKeys();
    monitor_.step(step);
    raiseVersionToSource(target_, source_);
  }

  /* Removes the inserted pages, threads and bookmarks. No notifications are sent: listeners were not told
   * of the insertion, and page labels and structure have not been updated yet. */
  void PDMergeRollback() {
    for (; !pages_.empty(); pages_.pop_back()) {
      PDPageTreeRemovePage(target_, after_ + 1);
      target_->pageCount = -1;
      KelObjDestroyUnacquired(pages_.back(), true);
    }
    removeMergedThreads(context_);
    removeMergedBookmarks(context_);
  }

  /* Updates the rest of the document for the inserted pages. Merging fonts is skipped after an error; the
   * other steps keep the document consistent, so they always run. */
  void complete() {
    keepFirstError(error_, [&] { PDDocShiftPageLabelsForInsert(target_, after_, inserted()); });
    keepFirstError(error_, [&] { mergeStructure(); });
    keepFirstError(error_, [&] { fixNamedDestRefs(); });
    if (!error_) error_ = attempt([&] { mergeFonts(); });
    if (!error_) error_ = deferredError_;
    keepFirstError(error_, [&] { updateMarkInfo(); });
  }

  void mergeStructure() {
    PDStructMergeTrees(context_);
    if (context_.targetWasEmpty && PDDocIsTagged(source_)) PDDocSetMarkInfoFlag(target_, atoms::Marked, true);
  }

  void fixNamedDestRefs() {
    if (wants(kPDInsertAll))
      PDMergeFixDestRefs(context_, renames_, pages_);
    else
      PDMergeResolveDestRefs(context_, pages_);
  }

  /* Merges duplicate fonts. The fonts in the default resources (DR) of the source's interactive form will
   * go into the target's DR, so they are first marked to be merged only with other form fonts. */
  void mergeFonts() {
    const KelObj defaults = entryOf(entryOf(source_->catalog, atoms::AcroForm), atoms::DR);
    for (const DictEntry& font : dictEntries(entryOf(defaults, atoms::Font)))
      PDDocNoteFormFont(target_, context_.PDMergeLookupCopy(font.value));
    mergeArrivedFonts(target_, after_ + 1, inserted(), source_ != target_, monitor_);
  }

  void updateMarkInfo() {
    if (!PDDocIsTagged(source_) && PDDocIsTagged(target_))
      PDDocSetMarkInfoFlag(target_, atoms::Marked, false);
    if (asBoolean(entryOf(dictOf(source_->catalog, atoms::MarkInfo), atoms::UserProperties)).value_or(false))
      PDDocSetMarkInfoFlag(target_, atoms::UserProperties, true);
  }

  void announceInsertion() {
    /* Save the context announced so far, since this insertion may have been started by a listener of
     * another one. */
    PDMergeCtx* const outer = std::exchange(announcedContextOf(target_), &context_);
    const auto restore = onExit([&] { announcedContextOf(&checked(target_)) = outer; });
    BXNotifyDocDidInsertPages(target_, after_, source_, request_.sourceFirst, request_.sourceLast, error_);
  }

  void announce() {
    request_.sourceLast = request_.sourceFirst + inserted() - 1;
    announceInsertion();
    if (!error_) error_ = context_.listenerError;
    request_.error = error_;
    BXNotifyDocDidInsertPagesEx(&request_);
    BXNotifyDocDidChangePages(target_, kPDPagesInserted, after_, pagesBefore_ + inserted(), error_);
    keepFirstError(error_, [&] {
      if (context_.targetWasEmpty && !pages_.empty() && inserted() < PDDocGetNumPages(source_))
        PDDocOptimizeJBIG2DictionariesForPages(target_, nullptr, after_ + 1, after_ + inserted(), false);
    });
    BXNotifyDocDidChangeThumbs(target_);
  }

  PDInsertPagesRec request_;
  const ProgressProcs monitor_;
  const PDDoc target_;
  const PDDoc source_;
  PDMergeCtx context_;
  const int32_t after_;
  const int32_t pagesBefore_;
  const int32_t count_;
  Vector<KelObj> pages_; /* the copies that are in the page tree, the last page first */
  PDMergeDestRenames renames_;
  BXErrorCode error_ = 0;
  BXErrorCode deferredError_ = 0; /* an error from copying bookmarks or threads; raised at the end */
};

/* Validates the page numbers of a request, and resolves kPDLastPage and kPDAllPages. */
void resolveRange(PDInsertPagesRec& request, int32_t startPage, int32_t numPages) {
  request.sourceLast = kPDLastPage;
  if (request.flags & kPDInsertAll) {
    request.flags |= kPDInsertBookmarks;
    /* Repair the source's page count now, and ignore the error that reports a changed count. That is safe
     * because all pages are inserted, so none of the caller's page numbers can become wrong. */
    unlessDamaged([&] { PDPageTreePrepareChange(request.source); });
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

void PDDocInsertPagesInternal(PDInsertPagesRec request, int32_t startPage, int32_t numPages,
                              const ProgressProcs& progress) {
  PDPageTreePrepareChange(request.doc);
  resolveRange(request, startPage, numPages);
  checkRoomForPages(request.doc, request.source, request.sourceLast - request.sourceFirst + 1);
  if (prepareFontMerging(request.doc, progress)) Insertion(request, progress).run();
}

}  // namespace

PDMergeCtx* announcedInsertion(PDDoc target) { return announcedContextOf(target); }

}  // namespace tovk

using namespace tovk;

void PDDocInsertPages(PDDoc target, int32_t insertAfter, PDDoc source, int32_t startPage, int32_t numPages,
                      uint16_t flags, const BXProgressMonitorProcs* monitor, void* monitorData,
                      BXCancelProc cancel, void* cancelData) {
  edge([&] {
    PDDocReleaseLinFileRec(&checked(target));
    PDDocReleaseLinFileRec(&checked(source));
    const DocHold holdTarget(target), holdSource(source); /* the client's procedures may close them */
    PDDocRequirePerm(target, kPDPermObjPage, kPDPermOprInsert);
    checkPageSource(target, source);
    const PDInsertPagesRec request = {
        .size = sizeof request, .doc = target, .insertAfter = insertAfter, .source = source, .flags = flags};
    PDDocInsertPagesInternal(request, startPage, numPages, {monitor, monitorData, cancel, cancelData});
  });
}
