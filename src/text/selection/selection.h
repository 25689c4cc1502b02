/* A text selection on one page. Plug-ins link several into a chain, whose handle is its first selection. */
#pragma once

#include <functional>

#include "text/finder/finder.h"
#include "tovk/pdtextselect.h"

struct PDTextSelectRec : tovk::DocumentObserver {
  PDTextSelectRec(PDPage onPage, bool unicodeWords, int16_t version);
  void documentChanged(tovk::TextChange) override;
  void documentDropped() override {
    page.reset();
    bounds.reset();
  }

  /* Returns -1 when the page no longer exists. */
  int32_t pageNumber();
  /* Returns the next selection of the chain to enumerate, or null. */
  PDTextSelect nextVisited() const { return singlePage ? nullptr : next; }

  std::optional<KelObj> page; /* unset after the document was reloaded; then lastPageNumber is used */
  int32_t lastPageNumber;
  tovk::Vector<PDTextSelectRange> ranges;
  std::optional<BXFixedRect> bounds;
  bool unicode;
  int16_t finderVersion;
  bool singlePage = false;
  PDTextSelect next = nullptr;
};

namespace tovk {

/* Returns the visible words of the selection's page, which must exist. */
AcquiredWordList wordsOf(PDTextSelectRec& selection, bool unicode);

/* Makes a selection in host text one in UTF-16. */
void convertToUnicode(PDTextSelectRec& selection);

/* The bytes [from, to) of one word's text that a range of the selection covers. A range that begins or
 * ends between words yields an empty part there. */
struct WordPart {
  bool isEmpty() const { return from >= to; }
  bool isWhole() const { return from == 0 && to == word.length; }

  const PDWordRec& word;
  size_t from, to;
};

/* Calls `visit` for each selected part of a word. Stops and returns false when `visit` returns false. */
bool forEachWordPart(const PDTextSelectRec& selection, std::span<const PDWordRec> words,
                     const std::function<bool(const WordPart&)>& visit);

/* Returns a new selection of the whole words that contain any of the character offsets; null when there
 * are no such words. `ofPictures` are the offsets of words that stand for pictures; without it, `offsets`
 * holds for them too. */
PDTextSelect selectOffsets(PDPage page, Vector<OffsetRange> offsets, bool unicode = true, int16_t version = 0,
                           std::optional<Vector<OffsetRange>> ofPictures = {});

/* Plug-ins call this through an HFT, so it has C linkage. */
extern "C" {
/* Takes ownership of `added`. Its ranges are merged into the chain's selection for the same page; if there
 * is none, `added` is appended to the chain. */
void PDTextSelectMerge(PDTextSelect chain, PDTextSelect added);
}

}  // namespace tovk
