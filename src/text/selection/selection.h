/* The selection on one page. Plug-ins link several into a chain, whose handle is the first. */
#pragma once

#include <functional>

#include "text/finder/finder.h"
#include "tovk/pdtextselect.h"

struct PDTextSelectRec : tovk::DocumentObserver {
  PDTextSelectRec(PDPage onPage, bool unicodeWords, int16_t version);
  void documentChanged(tovk::TextChange) override;
  void documentDropped() override { page = {}; }

  /* -1 when the page is gone. */
  int32_t pageNumber();
  /* The next of the chain that a walk visits, or null. */
  PDTextSelect nextVisited() const { return singlePage ? nullptr : next; }

  KelObj page; /* null after the document was read again: then it is found by its number */
  int32_t lastPageNumber;
  tovk::Vector<PDTextSelectRange> ranges;
  std::optional<BXFixedRect> bounds;
  bool unicode;
  int16_t finderVersion;
  bool singlePage = false;
  PDTextSelect next = nullptr;
};

namespace tovk {

/* The visible words of the selection's page, which must exist. */
AcquiredWordList wordsOf(PDTextSelectRec& selection, bool unicode);

/* The bytes of one word that a range covers. A range that begins or ends between words has an empty one. */
struct WordPart {
  bool isEmpty() const { return from >= to; }
  bool isWhole() const { return from == 0 && to == word.length; }

  const PDWordRec& word;
  size_t from, to;
};

/* Returns false when `visit` did. */
bool forEachWordPart(const PDTextSelectRec& selection, std::span<const PDWordRec> words,
                     const std::function<bool(const WordPart&)>& visit);

/* The whole words that have any of the offsets; null when there are none. */
PDTextSelect selectOffsets(PDPage page, Vector<OffsetRange> offsets, bool unicode = true,
                           int16_t version = 0);

/* Plug-ins reach these through a table, so they have C linkage. */
extern "C" {
/* Takes over `added`: its ranges go to the chain's selection of that page, or it is linked at the end. */
void PDTextSelectMerge(PDTextSelect chain, PDTextSelect added);
}

}  // namespace tovk
