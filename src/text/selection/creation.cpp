/* Selections from rectangles, ranges, word numbers, character offsets and words. */
#include <algorithm>

#include "document/pages/page.h"
#include "support/errors.h"
#include "support/geometry/fixed_geometry.h"
#include "text/selection/selection.h"

namespace tovk {
namespace {

using Selection = std::unique_ptr<PDTextSelectRec>;

// Hands ownership to the caller. An empty selection is destroyed here, and the caller gets null.
PDTextSelect unlessEmpty(Selection selection) {
  return selection->ranges.empty() ? nullptr : selection.release();
}

/* Adds the words [first, end), extending the last range if they directly follow it. */
void addWords(PDTextSelectRec& selection, int32_t first, int32_t end) {
  // `end` is exclusive, so adding words 3, 4 and 7 gives {3, 5} and {7, 8}. Only the last range is
  // considered: words added out of order start new ranges.
  if (!selection.ranges.empty() && selection.ranges.back().end == first)
    selection.ranges.back().end = end;
  else
    selection.ranges.push_back({first, end, 0, 0});
}

void addWord(PDTextSelectRec& selection, const PDWordRec& word) {
  const auto number = static_cast<int32_t>(word.serial);
  addWords(selection, number, number + 1);
}

// One matching quad is enough. Rotated words are compared by their true quads, because the upright
// box around a slanted word also covers area outside it; other words need only the cheaper test of
// two rectangles.
bool meets(const PDWordRec& word, const BXFixedRect& rect) {
  if (!hasPlace(word)) return false;
  BXFixedQuad area;
  BXFixedRectToQuad(&rect, &area);
  for (size_t n = 0; n < word.quadCount; ++n) {
    if (word.isRotated() ? BXFixedQuadsOverlap(&word.quads[n].quad, &area)
                         : BXFixedRectOverlap(&PDWordGetNthBox(word, n), &rect))
      return true;
  }
  return false;
}

PDTextSelect selectRectangle(PDDoc doc, int32_t page, const BXFixedRect* given, bool unicode) {
  if (!doc || !given || page < 0) return nullptr;
  BXFixedRect rect;
  // The client may give the corners in any order. The emptiness test has to follow, since an
  // inverted rectangle could otherwise pass for an empty one.
  BXFixedRectNormalizeCopy(&rect, given);
  if (BXFixedRectIsEmpty(&rect)) return nullptr;
  auto selection = std::make_unique<PDTextSelectRec>(AcquiredPDPage(doc, page), unicode, 0);
  const AcquiredWordList list = wordsOf(*selection, unicode);
  for (const PDWordRec& word : list->words)
    if (meets(word, rect)) addWord(*selection, word);
  return unlessEmpty(std::move(selection));
}

// Takes the ranges as given, without reading the page's words. Numbers beyond the last word are
// therefore not noticed here, and the result is not null merely because it matches text.
PDTextSelect selectRanges(PDPage page, const PDTextSelectRange* ranges, int32_t count, bool unicode) {
  if (!page || !ranges || count < 1) return nullptr;
  auto selection = std::make_unique<PDTextSelectRec>(page, unicode, 0);
  selection->ranges.assign(ranges, ranges + count);
  return selection.release();
}

// A run with a count of 0 stands for one word or one character offset.
uint32_t lengthOf(PDHiliteEntry entry) { return std::max<uint32_t>(entry.count, 1); }

PDTextSelect selectWordRuns(PDPage page, const PDHiliteEntry* runs, int32_t count, bool unicode,
                            int16_t version) {
  if (!page || !runs || count < 1) return nullptr;
  auto selection = std::make_unique<PDTextSelectRec>(page, unicode, version);
  const AcquiredWordList list = wordsOf(*selection, unicode);
  // Records the version that the finder really has, as the requested one may be 0. Word numbers
  // mean something only together with the version that split the page.
  selection->finderVersion = static_cast<int16_t>(list.finder()->version);
  for (const PDHiliteEntry run : std::span(runs, count)) {
    // Clips the run to the page: on a page of 10 words, a run of 5 from word 8 selects words 8 and
    // 9, and a run from word 12 is skipped. Runs keep the client's order and are not sorted.
    const auto end = static_cast<int32_t>(std::min<size_t>(run.first + lengthOf(run), list->words.size()));
    if (run.first < end) addWords(*selection, run.first, end);
  }
  return unlessEmpty(std::move(selection));
}

PDTextSelect selectOffsetRuns(PDPage page, const PDHiliteEntry* runs, int32_t count, bool unicode,
                              int16_t version) {
  if (!page || !runs || count < 1) return nullptr;
  Vector<OffsetRange> offsets;
  // `last` is inclusive, so a run of 5 from offset 100 becomes {100, 104}. A run that would end
  // above 65535 is dropped whole, not clipped. If none remain, selectOffsets matches no word and
  // returns null.
  for (const PDHiliteEntry run : std::span(runs, count))
    if (const uint32_t last = run.first + lengthOf(run) - 1; last <= UINT16_MAX)
      offsets.push_back({run.first, last});
  return selectOffsets(page, std::move(offsets), unicode, version);
}

/* Returns the ranges sorted, with overlapping and adjacent ones merged. */
Vector<OffsetRange> disjoint(Vector<OffsetRange> ranges) {
  // Once sorted by start, a range can only join the last merged one. {10, 14}, {3, 5}, {6, 8}
  // become {3, 8} and {10, 14}; offset 9 keeps those two apart.
  std::ranges::sort(ranges, {}, &OffsetRange::first);
  Vector<OffsetRange> merged;
  for (const OffsetRange range : ranges) {
    if (!merged.empty() && merged.back().touches(range))
      merged.back().add(range);
    else
      merged.push_back(range);
  }
  return merged;
}

/* Whether the word has any of the offsets, which `disjoint` has returned. */
bool hasOffsetIn(const PDWordRec& word, const Vector<OffsetRange>& offsets) {
  return std::ranges::any_of(offsetRangesOf(word), [&](OffsetRange own) {
    // Disjoint sorted ranges also ascend by `last`, which the binary search relies on. It finds
    // the first range that does not end before the word's range; later ones start further on, so
    // testing this one suffices. With {3, 8} and {10, 14}, a word at {7, 9} overlaps the first,
    // while one at {9, 9} finds the second and fails.
    const auto found = std::ranges::lower_bound(offsets, own.first, {}, &OffsetRange::last);
    return found != offsets.end() && found->overlaps(own);
  });
}

/* Whether the word stands for a picture. Such a word has the character offset of the text that follows it. */
bool isPicture(const PDWordRec& word) { return word.attrEx & kPDWordArtifactOrReplaced && !hasPlace(word); }

}  // namespace

PDTextSelect selectOffsets(PDPage page, Vector<OffsetRange> offsets, bool unicode, int16_t version,
                           std::optional<Vector<OffsetRange>> ofPictures) {
  // Sorted here because hasOffsetIn needs it, so callers may pass ranges in any order and with
  // duplicates.
  offsets = disjoint(std::move(offsets));
  if (ofPictures) ofPictures = disjoint(std::move(*ofPictures));
  auto selection = std::make_unique<PDTextSelectRec>(page, unicode, version);
  const AcquiredWordList list = wordsOf(*selection, unicode);
  selection->finderVersion = static_cast<int16_t>(list.finder()->version);
  // When `ofPictures` is given, a picture is tested against that list alone. Its offset equals
  // that of the following text, so a shared list would select both whenever one was meant. Without
  // it, pictures and text are both tested against `offsets`.
  for (const PDWordRec& word : list->words)
    if (hasOffsetIn(word, ofPictures && isPicture(word) ? *ofPictures : offsets)) addWord(*selection, word);
  /* Make each range end inside its last word (at the highest possible byte) instead of at the start of the
   * next word, so that the space between them is not selected. */
  for (PDTextSelectRange& range : selection->ranges) range = {range.first, range.end - 1, 0, longestWord};
  // Words 3 and 4, which addWords stored as {3, 5, 0, 0}, are now {3, 4, 0, longestWord}: the end
  // names the last word itself. Code that reads ranges must cope with both forms.
  return unlessEmpty(std::move(selection));
}

}  // namespace tovk

using namespace tovk;

PDTextSelect PDDocCreateTextSelect(PDDoc doc, int32_t page, const BXFixedRect* rect) {
  return edge([&] { return selectRectangle(doc, page, rect, true); });
}

PDTextSelect PDDocCreateTextSelectHost(PDDoc doc, int32_t page, const BXFixedRect* rect) {
  return edge([&] { return selectRectangle(doc, page, rect, false); });
}

PDTextSelect PDTextSelectCreateRanges(PDPage page, const PDTextSelectRange* ranges, int32_t count) {
  return edge([&] { return selectRanges(page, ranges, count, true); });
}

PDTextSelect PDTextSelectCreateRangesHost(PDPage page, const PDTextSelectRange* ranges, int32_t count) {
  return edge([&] { return selectRanges(page, ranges, count, false); });
}

// Gives the same result as the Host function, not the Unicode one.
PDTextSelect PDTextSelectCreateRangesEx(PDPage page, const PDTextSelectRange* ranges, int32_t count) {
  return PDTextSelectCreateRangesHost(page, ranges, count);
}

PDTextSelect PDTextSelectCreatePageHilite(PDPage page, const PDHiliteEntry* offsets, int32_t count) {
  return edge([&] { return selectOffsetRuns(page, offsets, count, true, 0); });
}

PDTextSelect PDTextSelectCreatePageHiliteHost(PDPage page, const PDHiliteEntry* offsets, int32_t count) {
  return PDTextSelectCreatePageHiliteEx(page, offsets, count, 0);
}

PDTextSelect PDTextSelectCreatePageHiliteEx(PDPage page, const PDHiliteEntry* offsets, int32_t count,
                                            int16_t version) {
  return edge([&] { return selectOffsetRuns(page, offsets, count, false, version); });
}

PDTextSelect PDTextSelectCreateWordHilite(PDPage page, const PDHiliteEntry* words, int32_t count) {
  return edge([&] { return selectWordRuns(page, words, count, true, 0); });
}

PDTextSelect PDTextSelectCreateWordHiliteHost(PDPage page, const PDHiliteEntry* words, int32_t count) {
  return PDTextSelectCreateWordHiliteEx(page, words, count, 0);
}

PDTextSelect PDTextSelectCreateWordHiliteEx(PDPage page, const PDHiliteEntry* words, int32_t count,
                                            int16_t version) {
  return edge([&] { return selectWordRuns(page, words, count, false, version); });
}

// Goes by the words' character offsets, not their numbers, and looks these up again in the page's
// Unicode word list. The words may thus come from a finder that splits the page differently, and
// the selection can then cover more text than they do. A count of 0 returns null, but a null word
// raises.
PDTextSelect PDWordCreateTextSelect(PDPage page, const PDWord* words, uint32_t count) {
  return edge([&] {
    require(page && words);
    Vector<OffsetRange> offsets, ofPictures;
    for (const PDWord word : std::span(words, count))
      for (const OffsetRange range : offsetRangesOf(required(word)))
        (isPicture(*word) ? ofPictures : offsets).push_back(range);
    // `ofPictures` is passed even when empty. An empty list selects no picture at all, whereas
    // leaving it out would test pictures against the text offsets.
    return selectOffsets(page, std::move(offsets), true, 0, std::move(ofPictures));
  });
}

/* For plug-ins: selects the words that contain these character offsets (byte positions in the text that
 * the page shows). A null `finder` means the document's own word finder. Returns null if no word matches. */
extern "C" PDTextSelect PDTextSelectCreateFromOffsets(PDPage page, PDWordFinder finder,
                                                      const uint16_t* offsets, int32_t count) {
  return edge([&]() -> PDTextSelect {
    if (!page || !offsets || count < 1) return nullptr;
    const AcquiredWordList list(finder ? finder : PDDocGetWordFinder(checked(page).doc, 0),
                                checked(page).index);
    Vector<OffsetRange> ranges;
    // Each offset becomes a range of one, and disjoint joins neighbours: 5, 6 and 7 become {5, 7}.
    for (const uint32_t offset : std::span(offsets, count)) ranges.push_back({offset, offset});
    ranges = disjoint(std::move(ranges));
    // Holds pointers into the words of `list`, so `list` must stay alive until
    // PDWordCreateTextSelect has read them.
    Vector<PDWord> found;
    for (PDWordRec& word : list->words)
      if (hasOffsetIn(word, ranges)) found.push_back(&word);
    // `finder` decides only which words match. The selection itself is built from their offsets,
    // so its word numbers need not be those of `finder`.
    return found.empty() ? nullptr
                         : PDWordCreateTextSelect(page, found.data(), static_cast<uint32_t>(found.size()));
  });
}
