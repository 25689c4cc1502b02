/*
 * Keeps the state of text selections: finds a selection's page, cuts its ranges into parts of
 * words, and links, searches, merges and frees chains. A selection remembers its page as an object
 * and as a number, so pageNumber can find the page again once the object is unset. Ranges are
 * stored unclipped and are fitted to the word list only in forEachWordPart. Their byte offsets
 * count in the encoding that `unicode` names, so the words passed there must come from wordsOf
 * with the same flag.
 */
#include "text/selection/selection.h"

#include <algorithm>

#include "document/pages/page.h"
#include "objects/type_tests.h"
#include "support/errors.h"
#include "tovk/pd/pages.h"

using namespace tovk;

PDTextSelectRec::PDTextSelectRec(PDPage onPage, bool unicodeWords, int16_t version)
    : DocumentObserver(checked(onPage).doc),
      page(onPage->page),
      lastPageNumber(onPage->index),
      unicode(unicodeWords),
      finderVersion(version) {}

void PDTextSelectRec::documentChanged(TextChange) { bounds.reset(); }

int32_t PDTextSelectRec::pageNumber() {
  if (!doc) return -1;
  if (!page) {
    // When the document now has too few pages, the old number is kept, so a later call can still
    // succeed.
    if (lastPageNumber < 0 || lastPageNumber >= PDDocGetNumPages(doc)) return -1;
    page = PDPageGetKelObj(AcquiredPDPage(doc, lastPageNumber));
  }
  lastPageNumber = PDPageNumFromKelObj(*page);
  return lastPageNumber;
}

namespace tovk {

AcquiredWordList wordsOf(PDTextSelectRec& selection, bool unicode) {
  const auto finderOf = unicode ? PDDocGetWordFinder : PDDocGetWordFinderHost;
  return {finderOf(selection.doc, selection.finderVersion), selection.pageNumber(), nullptr};
}

bool forEachWordPart(const PDTextSelectRec& selection, std::span<const PDWordRec> words,
                     const std::function<bool(const WordPart&)>& visit) {
  for (size_t r = 0; r < selection.ranges.size(); ++r) {
    const PDTextSelectRange range = selection.ranges[r];
    // A negative `first` starts at word 0 with its whole text, since startByte applies only where
    // n equals `first`. For first 2, startByte 1, end 4, endBytes 3 and words of five bytes, the
    // parts are [1, 5), [0, 5) and [0, 3).
    for (int32_t n = std::max(range.first, 0); n <= range.end && std::cmp_less(n, words.size()); ++n) {
      const int32_t length = words[n].length;
      const size_t from = n == range.first ? std::clamp(range.startByte, 0, length) : 0;
      const size_t to = n == range.end ? std::clamp(range.endBytes, 0, length) : length;
      if (!visit({words[n], from, to})) return false;
    }
  }
  return true;
}

}  // namespace tovk

void PDTextSelectDestroy(PDTextSelect selection) {
  if (!selection) return;
  edge([&] {
    while (selection) delete std::exchange(selection, selection->next);
  });
}

int32_t PDTextSelectGetPage(PDTextSelect selection) {
  return edge([&] { return selection ? selection->pageNumber() : -1; });
}

int32_t PDTextSelectGetRangeCount(PDTextSelect selection) {
  return selection ? static_cast<int32_t>(selection->ranges.size()) : 0;
}

const PDTextSelectRange* PDTextSelectGetRange(PDTextSelect selection, int32_t index,
                                              PDTextSelectRange* copy) {
  return edge([&]() -> const PDTextSelectRange* {
    const int32_t count = PDTextSelectGetRangeCount(selection);
    require(selection && index >= 0 && index <= count);
    // An index equal to the count is accepted and gives null, so a client can loop until null.
    if (index == count) return nullptr;
    PDTextSelectRange& range = selection->ranges[index];
    // The open end is replaced in the stored range itself, not just in the copy.
    if (range.end == kPDTextSelectPageEnd && selection->pageNumber() >= 0)
      range.end = static_cast<int32_t>(wordsOf(*selection, selection->unicode)->words.size());
    if (copy) *copy = range;
    return &range;
  });
}

/* ---- Chains, for plug-ins ---- */

extern "C" {

PDDoc PDTextSelectGetDoc(PDTextSelect selection) { return selection ? selection->doc : nullptr; }
PDTextSelect PDTextSelectGetNext(PDTextSelect selection) { return selection ? selection->next : nullptr; }
int16_t PDTextSelectGetFinderVersion(PDTextSelect selection) {
  return selection ? selection->finderVersion : 0;
}

void PDTextSelectSetAllPages(PDTextSelect chain, BXBool allPages) {
  for (; chain; chain = chain->next) chain->singlePage = !allPages;
}

// A negative page matches nothing, because selections whose page is gone also report -1.
PDTextSelect PDTextSelectFindPage(PDTextSelect chain, int32_t page) {
  return edge([&] {
    while (chain && (page < 0 || chain->pageNumber() != page)) chain = chain->next;
    return chain;
  });
}

}  // extern "C"

void tovk::PDTextSelectMerge(PDTextSelect chain, PDTextSelect added) {
  edge([&] {
    require(chain && added && chain->doc == added->doc);
    const PDTextSelect same = PDTextSelectFindPage(chain, added->pageNumber());
    // Merging a selection with itself would insert a vector into itself and then delete it.
    if (same == added) return;
    // The loop also stops at `added`, so one that is already linked is not linked to itself.
    if (!same) {
      while (chain != added && chain->next) chain = chain->next;
      if (chain != added) chain->next = added;
      return;
    }
    // Byte offsets of host text and UTF-16 cannot share one list of ranges.
    if (same->unicode != added->unicode) {
      convertToUnicode(*same);
      convertToUnicode(*added);
    }
    same->ranges.insert(same->ranges.end(), added->ranges.begin(), added->ranges.end());
    same->bounds.reset();
    PDTextSelectDestroy(added);
  });
}
