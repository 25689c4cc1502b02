/* Finds the words of a page, caches them in the finder, and returns them to clients. */
#include <algorithm>

#include "document/catalog.h"
#include "document/document.h"
#include "document/read_ahead.h"
#include "objects/document.h"
#include "optional_content/error_codes.h"
#include "support/errors.h"
#include "text/engine/legacy_engine.h"
#include "text/engine/word_builder.h"
#include "text/engine/word_tables.h"
#include "text/finder/finder.h"
#include "text/walk/page_walk.h"
#include "tovk/pd/metadata.h"
#include "tovk/pdoc/contexts.h"

namespace tovk {
namespace {

/* Returns whether the document was made by a typesetter of the roff family, which shows words in fragments. A
 * document that is still being downloaded is not asked. */
bool isMadeByRoff(PDDoc doc) {
  char creator[257] = "";
  if (!PDDocCanReadAhead(doc)) unlessDamaged([&] { PDDocGetInfo(doc, "Creator", creator, sizeof creator); });
  return std::string_view(creator).find("roff") != std::string_view::npos;
}

/* Builds the sorted tables that the finder's creation flags ask for, unless the list has them. */
void makeTables(PDWordFinderRec& finder, WordList& list) {
  if (finder.creationFlags & kPDWordFinderXYTable && list.xyTable.empty()) {
    if (finder.usesLegacyEngine() && !list.hasType0Font)
      sortByLines(list);
    else
      sortByBlocks(list);
    for (int pass = 0; list.hasFragments && pass < 2; ++pass) joinFragments(list, &finder);
  }
  if (finder.creationFlags & kPDWordFinderOrderTable && list.orderTable.empty()) list.makeOrderTable();
}

/* Returns false when the progress procedure cancelled. */
bool findWords(PDWordFinderRec& finder, WordList& list, PDPage page) {
  list.isProtected = PDDocPermRequest(finder.doc, kPDPermObjDocument, kPDPermOprExport, nullptr) != 0;
  list.inStructureOrder =
      finder.version == 4 && !finder.options.noStructureOrder && PDDocIsTagged(finder.doc);
  list.hasFragments = finder.usesLegacyEngine() && isMadeByRoff(finder.doc);
  finder.progress.startTime = BXSecs();
  finder.progress.nextTime = finder.progress.startTime + finder.progress.interval;

  WordWriter writer(finder, list, page->cropBox);
  std::unique_ptr<WordEngine> engine;
  if (finder.usesLegacyEngine())
    engine = std::make_unique<LegacyEngine>(writer);
  else
    engine = std::make_unique<WordBuilder>(writer);
  const bool isComplete = walkPageText(page, finder, list, *engine);
  engine->finish();
  if (!finder.usesLegacyEngine()) mergeDuplicateWords(list);
  return isComplete;
}

/* Replaces the finder's cached list by the words of another page. The old list's memory is reused unless
 * somebody still holds that list. */
void loadPage(PDWordFinderRec& finder, int32_t pageNumber) {
  const AcquiredPDPage page(finder.doc, pageNumber);
  WordListRef list = finder.list;
  finder.PDWordFinderReleaseCurrentList();
  if (list.use_count() == 1)
    list->clear();
  else
    list = newWordList();
  if (std::exchange(finder.fontsAreStale, false)) finder.fonts.PDWordFontInfoFreeAll();
  finder.isStale = false;
  const bool isComplete = findWords(finder, *list, page);
  finder.isStale |= !isComplete;
  finder.fonts.PDWordFontInfoTrim();
  finder.list = std::move(list);
  finder.pageNumber = pageNumber;
  finder.changeCount = finder.doc->kel->changeCount;
}

/* Whether the words of the current page may have changed. No notification tells of a change to the structure
 * tree, so the words of a tagged page are read again after any change to the document's objects. */
bool isOutdated(const PDWordFinderRec& finder) {
  return finder.isStale ||
         (finder.list && finder.list->inStructureOrder && finder.changeCount != finder.doc->kel->changeCount);
}

/* Returns the words of `page` that are visible in `context`, or all words if `context` is null. The caller
 * releases them. */
WordListRef acquire(PDWordFinderRec& finder, int32_t page, PDOCContext context) {
  require(finder.doc && !finder.isBuilding && page >= 0 && page < PDDocGetNumPages(finder.doc));
  finder.isBuilding = true;
  const auto done = onExit([&] { finder.isBuilding = false; });
  if (finder.pageNumber != page || isOutdated(finder)) loadPage(finder, page);
  makeTables(finder, *finder.list);

  WordListRef list = finder.list;
  if (context && list->hasOptionalContent) {
    const WordListRef kept = std::move(finder.visibleList);
    const bool isCurrent = kept && !PDOCContextCheckChanged(context, &kept->stamp);
    list = finder.visibleList = isCurrent ? kept : visibleWordsOf(list, page, context);
  }
  finder.acquired.push_back(list);
  finder.currentList = list;
  return list;
}

PDOCContext orDefault(PDOCContext context, const PDWordFinderRec& finder) {
  require(finder.doc);
  if (!context) return PDDocGetOCContext(finder.doc);
  require(PDOCContextGetPDDoc(context) == finder.doc, err::differentDocuments);
  return context;
}

/* The output parameters through which a client receives a word list. */
struct ListOutputs {
  /* Checks the arguments and zeroes `*count`. If they are invalid, returns false, or raises if `count` is
   * null. */
  bool accept(PDWordFinder finder, int32_t page) const {
    const bool isValid = finder && first && page >= 0 && finder->doc;
    require(isValid || count);
    if (count) *count = 0;
    return isValid;
  }
  void fill(const PDWordFinderRec& finder, WordList& list) const {
    if (count) *count = static_cast<int32_t>(list.words.size());
    if (list.words.empty()) return;
    *first = list.words.data();
    if (xyTable && finder.creationFlags & kPDWordFinderXYTable) *xyTable = list.xyTable.data();
    if (orderTable && finder.creationFlags & kPDWordFinderOrderTable) *orderTable = list.orderTable.data();
  }

  PDWord* first;
  PDWord** xyTable;
  PDWord** orderTable;
  int32_t* count;
};

}  // namespace

AcquiredWordList::AcquiredWordList(PDWordFinder finder, int32_t page)
    : finder_(&required(finder)), list_(acquire(*finder, page, nullptr)) {}

AcquiredWordList::AcquiredWordList(PDWordFinder finder, int32_t page, PDOCContext context)
    : finder_(&required(finder)), list_(acquire(*finder, page, orDefault(context, *finder))) {}

AcquiredWordList::~AcquiredWordList() {
  Vector<WordListRef>& acquired = finder_->acquired;
  const auto own = std::find(acquired.rbegin(), acquired.rend(), list_);
  if (own != acquired.rend()) acquired.erase(std::next(own).base());
  if (!acquired.empty()) finder_->currentList = acquired.back();
}

}  // namespace tovk

using namespace tovk;

void PDWordFinderAcquireWordList(PDWordFinder finder, int32_t page, PDWord* first, PDWord** xyTable,
                                 PDWord** orderTable, int32_t* count) {
  edge([&] {
    const ListOutputs out = {first, xyTable, orderTable, count};
    if (out.accept(finder, page)) out.fill(*finder, *acquire(*finder, page, nullptr));
  });
}

void PDWordFinderAcquireVisibleWordList(PDWordFinder finder, int32_t page, PDOCContext context, PDWord* first,
                                        PDWord** xyTable, PDWord** orderTable, int32_t* count) {
  edge([&] {
    const ListOutputs out = {first, xyTable, orderTable, count};
    if (out.accept(finder, page)) out.fill(*finder, *acquire(*finder, page, orDefault(context, *finder)));
  });
}

void PDWordFinderReleaseWordList(PDWordFinder finder) {
  edge([&] {
    if (!finder) return;
    require(!finder->acquired.empty(), err::notLocked);
    finder->acquired.pop_back();
  });
}

PDWord PDWordFinderGetNthWord(PDWordFinder finder, int32_t index) {
  return edge([&]() -> PDWord {
    WordList* list = required(finder).currentList.get();
    return list && index >= 0 && std::cmp_less(index, list->words.size()) ? &list->words[index] : nullptr;
  });
}
