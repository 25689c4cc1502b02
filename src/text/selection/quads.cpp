/* Where a selection lies: its bounding rectangle, and the quads to highlight. */
#include <algorithm>

#include "support/errors.h"
#include "text/selection/selection.h"

using namespace tovk;

namespace {

/* The bounds of an empty selection. The rectangle is inside out, so that adding any point replaces it. */
constexpr BXFixedRect noText = {0x7FFFFFFE, -0x7FFFFFFF, -0x7FFFFFFF, 0x7FFFFFFE};

Vector<BXFixedQuad> quadsOf(const WordPart& part) {
  Vector<BXFixedQuad> quads;
  if (!hasPlace(part.word)) return quads;
  if (part.isWhole()) {
    for (size_t n = 0; n < part.word.quadCount; ++n) quads.push_back(quadOf(part.word, n));
    return quads;
  }
  for (size_t byte = part.from; byte < part.to; ++byte)
    if (part.word.chars[byte].advance != 0) quads.push_back(characterQuadOf(part.word, byte));
  return quads;
}

BXFixedRect boundsOf(PDTextSelect selection, bool unicode) {
  if (!selection || selection->pageNumber() < 0) return noText;
  if (selection->bounds) return *selection->bounds;
  BXFixedRect box = noText;
  const AcquiredWordList list = wordsOf(*selection, unicode && selection->unicode);
  forEachWordPart(*selection, list->words, [&](const WordPart& part) {
    for (const BXFixedQuad& quad : quadsOf(part)) addQuad(box, quad);
    return true;
  });
  selection->bounds = box;
  return box;
}

/* Returns the quad of the gap between `word` and `next`. If `next` is null or not close by, returns a
 * zero-width quad at the end of `word`. */
BXFixedQuad gapAfter(const PDWordRec& word, const PDWordRec* next) {
  const auto distance = [](BXFixed a, BXFixed b) { return std::abs(int64_t{a} - b); };
  const BXFixedQuad last = characterQuadOf(word, word.length - 1);
  if (next && !(word.attr & kPDWordBeforeLineBreak) && !(word.attrEx & kPDWordLastOnLine)) {
    const BXFixedQuad first = characterQuadOf(*next, 0);
    const int64_t height = distance(last.p1.h, last.p3.h) + distance(last.p1.v, last.p3.v);
    if (distance(last.p3.h, first.p2.h) <= height && distance(last.p3.v, first.p2.v) <= height)
      return {last.p1, first.p0, last.p3, first.p2};
  }
  return {last.p1, last.p1, last.p3, last.p3};
}

/* Passes each quad of the selection to the callback. Returns false when the callback stopped. */
bool reportQuads(PDTextSelectRec& selection, PDTextSelectQuadProc procedure, void* clientData) {
  const int32_t page = selection.pageNumber();
  if (page < 0) return true;
  const AcquiredWordList list = wordsOf(selection, selection.unicode);
  const std::span<const PDWordRec> words = list->words;
  /* The quads of vertical and right-to-left words are reported turned by 180 degrees. */
  const auto report = [&](const PDWordRec& word, BXFixedQuad quad) {
    if (word.attrEx2 & (kPDWordVerticalWriting | kPDWordRightToLeft))
      quad = {quad.p3, quad.p2, quad.p1, quad.p0};
    return procedure(clientData, page, &quad) != 0;
  };

  bool gapWasReported = false;
  return forEachWordPart(selection, words, [&](const WordPart& part) {
    if (!part.isEmpty()) {
      gapWasReported = false;
      return std::ranges::all_of(quadsOf(part),
                                 [&](const BXFixedQuad& quad) { return report(part.word, quad); });
    }
    /* The range begins or ends between two words: highlight the space there, but only once. */
    const size_t behindGap = part.word.serial + (part.from == part.word.length ? 1 : 0);
    if (behindGap == 0 || !hasPlace(words[behindGap - 1]) ||
        !(words[behindGap - 1].attr & kPDWordBeforeSpace) || std::exchange(gapWasReported, true))
      return true;
    const PDWordRec& before = words[behindGap - 1];
    return report(before, gapAfter(before, behindGap < words.size() ? &words[behindGap] : nullptr));
  });
}

}  // namespace

void PDTextSelectGetBoundingRect(PDTextSelect selection, BXFixedRect* rect) {
  edge([&] { required(rect) = boundsOf(selection, true); });
}

void PDTextSelectGetBoundingRectHost(PDTextSelect selection, BXFixedRect* rect) {
  edge([&] { required(rect) = boundsOf(selection, false); });
}

void PDTextSelectEnumQuads(PDTextSelect selection, PDTextSelectQuadProc procedure, void* clientData) {
  edge([&] {
    require(procedure);
    while (selection && reportQuads(*selection, procedure, clientData)) selection = selection->nextVisited();
  });
}
