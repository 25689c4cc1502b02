/* Joins word fragments. Some producers draw a line font by font, so the pieces of one word are far apart
 * in the content stream. They are neighbors in the XY table (the words sorted by position), and are joined
 * there. */
#include <algorithm>

#include "support/geometry/fixed.h"
#include "text/engine/word_tables.h"

namespace tovk {
namespace {

using Table = std::span<const PDWord>;

constexpr size_t longestPiece = 64, longestJoinedWord = 254; /* in bytes */

bool onOneBaseline(PDWord a, PDWord b) {
  return std::abs(int64_t{a->box.bottom} - b->box.bottom) <= fixedOne;
}
int64_t distance(PDWord left, PDWord right) { return int64_t{right->box.left} - left->box.right; }

/* Whether the word at `last` ends a line of evenly spaced words. A gap at least three times as wide as the
 * line's last one suggests a table row instead. */
bool endsEvenLine(Table table, size_t last) {
  if (last == 0) return true;
  if (onOneBaseline(table[last], table[last + 1]) || !onOneBaseline(table[last], table[last - 1]))
    return false;
  const int64_t wide = 3 * distance(table[last - 1], table[last]);
  for (size_t n = last - 1; n > 0 && onOneBaseline(table[n - 1], table[n]); --n)
    if (distance(table[n - 1], table[n]) >= wide) return false;
  return true;
}

bool continuesOnNextLine(Table table, size_t at) {
  const PDWordRec& word = *table[at];
  return word.length >= 2 && word.bytes().back().type & kPDCharTypeIgnorable && endsEvenLine(table, at);
}

bool continuesOnLine(PDWord first, PDWord second) {
  return first->length <= longestPiece && second->length <= longestPiece && onOneBaseline(first, second) &&
         !(first->attr & kPDWordCutInString) &&
         std::abs(distance(first, second)) <= (int64_t{first->box.top} - first->box.bottom) / 8;
}

/* Makes a word of one box a hyphenated one, which continues in `box` on the next line. */
void PDWordAddSecondBox(PDWordRec& word, const PDWordBox& box, PDWordStrPool& pool) {
  word.boxes = pool.PDWordStrPoolAdd(&box, 1);
  word.quadCount = 2;
  word.attr |= kPDWordHasIgnorable | kPDWordBeforeLineBreak;
}

/* Appends the styles of `second` to those of `first`, whose text comes before it. */
void appendStyles(PDWordRec& first, const PDWordRec& second, PDWordFinder finder, PDWordStrPool& pool) {
  uint32_t last = first.style;
  PDStyleRec** end = &first.styleRuns;
  for (; *end; end = &(*end)->next) last = (*end)->style;
  for (PDStyleRec* run = second.styleRuns; run; run = run->next) run->firstByte += first.length;
  const PDStyleRec change = {second.styleRuns, second.style, first.length, finder};
  *end = last == second.style ? second.styleRuns : pool.PDWordStrPoolAdd(&change, 1);
}

/* The attributes of two fragments as one word. */
uint16_t joinedAttributes(const PDWordRec& first, const PDWordRec& second) {
  constexpr uint16_t ofStart = kPDWordStartsWithPunctuation;
  constexpr uint16_t ofEnd =
      kPDWordEndsWithPunctuation | kPDWordBeforeSpace | kPDWordCutInString | kPDWordBeforeLineBreak;
  return (first.attr & ~ofEnd) | (second.attr & ~ofStart);
}

/* Joins two fragments into the record of the one drawn later, and returns that record. The other gets
 * length 0. */
PDWord join(PDWord first, PDWord second, bool acrossLines, PDWordFinder finder, PDWordStrPool& pool) {
  appendStyles(*first, *second, finder, pool);
  const PDWord kept = second->serial > first->serial ? second : first;
  PDWordRec whole = *kept;
  Vector<PDWordChar> chars(first->bytes().begin(), first->bytes().end());
  chars.insert(chars.end(), second->bytes().begin(), second->bytes().end());
  whole.chars = pool.PDWordStrPoolAdd(chars.data(), chars.size());
  whole.length = static_cast<uint8_t>(chars.size());
  whole.charOffset = first->charOffset;
  whole.style = first->style;
  whole.styleRuns = first->styleRuns;
  whole.attr = joinedAttributes(*first, *second);
  whole.attrEx &= ~kPDWordIrregularOffsets;
  if (!acrossLines) {
    whole.box.left = first->box.left;
    whole.box.right = second->box.right;
    if (second->quadCount == 2) {
      const PDWordBox& next = second->boxes[0];
      PDWordAddSecondBox(whole, {next.box, static_cast<uint16_t>(first->length + next.firstByte)}, pool);
    }
  } else if (whole.quadCount == 1) {
    whole.box = first->box;
    PDWordAddSecondBox(whole, {second->box, first->length}, pool);
  }
  first->length = second->length = 0;
  *kept = whole;
  return kept;
}

/* Removes the words that `join` emptied. That moves the others, so the XY table is pointed at them again. */
void removeEmptyWords(WordList& list) {
  std::erase(list.xyTable, nullptr);
  for (size_t n = 0; n < list.xyTable.size(); ++n) list.xyTable[n]->index = static_cast<uint32_t>(n);
  std::erase_if(list.words, [](const PDWordRec& word) { return word.length == 0; });
  list.renumber();
  for (PDWordRec& word : list.words) list.xyTable[word.index] = &word;
}

}  // namespace

void joinFragments(WordList& list, PDWordFinder finder) {
  Vector<PDWord>& table = list.xyTable;
  for (size_t at = table.size(); at-- > 1;) {
    const PDWord first = table[at - 1], second = table[at];
    if (first->isRotated() || second->isRotated() || first->ocTag != second->ocTag ||
        size_t{first->length} + second->length > longestJoinedWord)
      continue;
    const bool acrossLines = continuesOnNextLine(table, at - 1);
    if (!acrossLines && !continuesOnLine(first, second)) continue;
    table[at - 1] = join(first, second, acrossLines, finder, list.pool);
    table[at] = nullptr;
  }
  removeEmptyWords(list);
}

}  // namespace tovk
