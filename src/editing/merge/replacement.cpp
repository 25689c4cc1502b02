/* Replaces the contents of pages. The page objects are kept, so references to them stay valid. */
#include "document/pages/page_tree.h"
#include "document/structure/page_removal.h"
#include "editing/merge/context.h"
#include "editing/merge/page_transfer.h"
#include "support/notifications.h"
#include "text/structure/containers.h"
#include "tovk/pd/merging.h"

namespace tovk {
namespace {

struct Replacement {
  int32_t first, sourceFirst, count;
  bool mergeTextAnnots;
};

/* Copies Text and Popup annotations from the page `from` to the page `to`, except those whose Contents an
 * annotation of `to` already has. Each Text annotation is appended after its Popup. */
void addMissingNotes(PDMergeCtx& context, KelObj from, KelObj to) {
  const KelObj annots = KelDictGet(to, atoms::Annots);
  if (!isNull(annots) && !isArray(annots)) return;
  Set<String> texts;
  for (KelObj annot : elementsOf(annots)) texts.emplace(stringBytes(entryOf(annot, atoms::Contents)));
  texts.erase(String());
  Vector<KelObj> taken;
  Visited visited;
  for (KelObj annot : elementsOf(entryOf(from, atoms::Annots))) {
    const BXAtom subtype = nameOf(annot, atoms::Subtype);
    const KelObj text = entryOf(annot, atoms::Contents);
    if (subtype != atoms::Text && subtype != atoms::Popup) continue;
    if (!isString(text) || texts.contains(String(stringBytes(text)))) continue;
    for (KelObj part : {annot, dictOf(annot, atoms::Popup)})
      if (isDict(part) && visited.first(part)) taken.push_back(part);
  }
  for (; !taken.empty(); taken.pop_back())
    append(ensureArray(to, atoms::Annots, true), context.copyAnnot(taken.back()));
}

/* Gives the page `to` copies of the contents, resources and thumbnail of `from`, and of the entries that say
 * how large and with what blending the contents are shown. PDPageSetInheritedBoxes sets the other boxes. The
 * old streams are not destroyed, since other pages may share them. */
void PDPageTakeContentsOf(PDMergeCtx& context, KelObj from, KelObj to) {
  const KelObj contents = context.copy(KelDictGet(from, atoms::Contents));
  const KelObj resources = context.copyResourcesOf(from);
  const KelObj thumb = context.copy(KelDictGet(from, atoms::Thumb));
  KelDictPut(to, atoms::Contents, contents);
  KelDictPut(to, atoms::Resources, resources);
  KelDictPut(to, atoms::Thumb, thumb);
  for (BXAtom key : {atoms::Group, atoms::UserUnit, atoms::BleedBox, atoms::TrimBox, atoms::ArtBox})
    KelDictPut(to, key, context.copy(KelDictGet(from, key)));
  KelDictRemove(to, atoms::StructParents);
  KelDictRemove(to, atoms::PieceInfo);
}

void replacePage(PDMergeCtx& context, const Replacement& range, int32_t offset) {
  const PDDoc target = context.target;
  const KelObj from = PDPageTreeFindPageObj(context.source->pagesRoot, range.sourceFirst + offset);
  const KelObj to = PDPageTreeFindPageObj(target->pagesRoot, range.first + offset);
  require(nameOf(from, atoms::Type) == atoms::Page, err::noPage);
  const PDPageInheritedBoxes boxes = PDPageGetInheritedBoxes(from);
  context.redirect(from, to);
  PDPageTakeContentsOf(context, from, to);
  if (range.mergeTextAnnots) addMissingNotes(context, from, to);
  PDPageSetInheritedBoxes(target, to, boxes);
  PDDocRefreshPageRecordBoxes(target, to);
  const AcquiredPDPage page(target, range.first + offset);
  /* Before anything asks for the page's content again: it must not get the old one from a cache. */
  PDPageNotifyContentsDidChangeEx(page, false);
  unlessDamaged([&] { PDSPageRemoveStructParents(page); });
}

void PDDocReplacePagesCopy(PDMergeCtx& context, const Replacement& range, const ProgressProcs& monitor) {
  prepareSource(context.source, monitor);
  PDSFixParentTreeForPages(context.target, range.first, range.count);
  /* Within one document, choose the direction so that every page is read before it is replaced. */
  const bool backwards = context.source == context.target && range.sourceFirst < range.first;
  for (int32_t done = 0; done < range.count; ++done) {
    replacePage(context, range, backwards ? range.count - 1 - done : done);
    monitor.step(preparationSteps + done);
    if (monitor.cancelled()) break;
  }
}

/* This function must run even after a cancel or a failure, for the pages replaced until then. */
void finishCopies(PDMergeCtx& context) {
  context.PDMergeResolvePageRefs();
  context.dropStructureKeys();
  raiseVersionToSource(context.target, context.source);
  context.copyOptionalContent(false);
}

void replacePages(PDDoc target, PDDoc source, const Replacement& range, const ProgressProcs& monitor) {
  const int32_t last = range.first + range.count - 1;
  const int32_t sourceLast = range.sourceFirst + range.count - 1;
  BXErrorCode error = 0;
  {
    PDMergeCtx context(target, source);
    const ProgressScope progress(monitor.monitor, monitor.monitorData, range.count + preparationSteps + 1);
    BXNotifyDocWillReplacePages(target, range.first, last, source, range.sourceFirst, sourceLast);
    error = attempt([&] { PDDocReplacePagesCopy(context, range, monitor); });
    keepFirstError(error, [&] { finishCopies(context); });
    if (!error) error = attempt([&] { monitor.step(range.count + preparationSteps + 1); });
  }
  keepFirstError(error, [&] { mergeArrivedFonts(target, range.first, range.count, false, monitor); });
  BXNotifyDocDidReplacePages(target, range.first, last, source, range.sourceFirst, sourceLast, error);
  BXNotifyDocDidChangePages(target, kPDPagesReplaced, range.first, last, error);
  for (int32_t index = range.first; index <= last; ++index)
    ignoreErrors([&] { PDPageNotifyContentsDidChangeEx(AcquiredPDPage(target, index), false); });
  BXNotifyDocDidChangeThumbs(target);
  raiseIf(error);
}

}  // namespace
}  // namespace tovk

using namespace tovk;

void PDDocReplacePages(PDDoc target, int32_t startPage, PDDoc source, int32_t sourceStartPage,
                       int32_t numPages, BXBool mergeTextAnnots, const BXProgressMonitorProcs* monitor,
                       void* monitorData, BXCancelProc cancel, void* cancelData) {
  edge([&] {
    PDDocRequirePerm(&checked(target), kPDPermObjPage, kPDPermOprReplace);
    checkPageSource(target, &checked(source));
    const DocHold holdTarget(target), holdSource(source); /* the client's procedures may close them */
    PDPageTreePrepareChange(target);
    require(startPage >= 0 && sourceStartPage >= 0);
    const int32_t room = PDDocGetNumPages(target) - startPage;
    const int32_t count = numPages == kPDAllPages ? room : numPages;
    require(count >= 1 && count <= room && count <= PDDocGetNumPages(source) - sourceStartPage);
    checkRoomForPages(target, source, count);
    const ProgressProcs client = {monitor, monitorData, cancel, cancelData};
    if (prepareFontMerging(target, client))
      replacePages(target, source, {startPage, sourceStartPage, count, mergeTextAnnots != 0}, client);
  });
}
