/* Builds the XY table, the words sorted by position. Consecutive lines with aligned starts form a block.
 * Blocks above each other are sorted top to bottom; blocks side by side keep their content order.
 *
 * The comparisons here are not transitive, so use them only with std::stable_sort. */
#include <algorithm>

#include "support/geometry/fixed.h"
#include "support/geometry/fixed_geometry.h"
#include "text/engine/word_tables.h"

namespace tovk {
namespace {

/* A rectangle with 64-bit edges, so that sums and differences cannot overflow. */
struct Box {
  Box(const BXFixedRect& box) : left(box.left), top(box.top), right(box.right), bottom(box.bottom) {}
  int64_t width() const { return right - left; }
  int64_t height() const { return top - bottom; }
  int64_t middleX() const { return (left + right) / 2; }
  int64_t middleY() const { return (top + bottom) / 2; }
  int64_t left, top, right, bottom;
};

/* The writing direction of a word or block. */
struct Kind {
  bool vertical;
  bool reversed; /* lines follow each other upwards or, if vertical, from right to left */
  bool operator==(const Kind&) const = default;
};

Kind kindOf(const PDWordRec& word) {
  return {word.isVertical(), word.isReversed() != ((word.attrEx2 & kPDWordRightToLeft) != 0)};
}

/* A block of lines. */
struct PDWordGroup {
  BXFixedRect box;
  Kind kind;
  Vector<PDWord> words;
};
using Groups = Vector<PDWordGroup>;

/* Whether a line that starts with `word` is the next one of the block. */
bool continues(const PDWordGroup& group, const PDWordRec& word) {
  if (kindOf(word) != group.kind) return false;
  const Box block = group.box, box = word.box;
  const bool vertical = group.kind.vertical, reversed = group.kind.reversed;
  const int64_t size = vertical ? box.width() : box.height();
  const int64_t indent = vertical ? (word.isReversed() ? box.top - block.top : box.bottom - block.bottom)
                                  : (word.isReversed() ? box.right - block.right : box.left - block.left);
  const int64_t distance = vertical ? (reversed ? block.left - box.right : box.left - block.right)
                                    : (reversed ? box.bottom - block.top : block.bottom - box.top);
  return std::abs(indent) < size && std::abs(distance) < size;
}

/* Appends an empty block that has the direction and, so far, the box of the word that will come first. */
void PDWordGroupNew(Groups& groups, const PDWordRec& first) {
  groups.push_back({first.box, kindOf(first), {}});
}

void PDWordGroupAdd(PDWordGroup& group, PDWordRec& word) {
  group.words.push_back(&word);
  BXFixedRectUnion(&group.box, &group.box, &word.box);
}

Groups gatherBlocks(WordList& list) {
  Groups groups;
  bool startsLine = true;
  for (PDWordRec& word : list.words) {
    if (startsLine && (groups.empty() || !continues(groups.back(), word))) PDWordGroupNew(groups, word);
    PDWordGroupAdd(groups.back(), word);
    startsLine = word.attrEx & kPDWordLastOnLine;
  }
  return groups;
}

/* Returns the writing direction that most words of the page have. */
Kind dominantKind(const Groups& groups) {
  size_t counts[2][2] = {};
  for (const PDWordGroup& group : groups)
    counts[group.kind.vertical][group.kind.reversed] += group.words.size();
  const bool vertical = counts[true][false] + counts[true][true] > counts[false][false] + counts[false][true];
  return {vertical, counts[vertical][true] > counts[vertical][false]};
}

bool blockPrecedes(const PDWordGroup& first, const PDWordGroup& second, Kind kind) {
  const Box a = first.box, b = second.box;
  const bool apart =
      kind.vertical ? b.bottom > a.top || b.top < a.bottom : b.left > a.right || b.right < a.left;
  if (apart) return first.words[0]->serial < second.words[0]->serial;
  const auto key = [&](const Box& box) {
    if (kind.vertical)
      return kind.reversed ? std::pair(-box.right, -box.top) : std::pair(box.left, box.bottom);
    return kind.reversed ? std::pair(box.bottom, -box.right) : std::pair(-box.top, box.left);
  };
  return key(a) < key(b);
}

/* Sorts the blocks for the direction that most words have. Each stretch of blocks that run at a right
 * angle to that direction is then sorted again, for its own direction. */
void sortBlocks(Groups& groups) {
  const auto sort = [](auto first, auto end, Kind kind) {
    std::stable_sort(first, end, [&](const auto& a, const auto& b) { return blockPrecedes(a, b, kind); });
  };
  const Kind dominant = dominantKind(groups);
  sort(groups.begin(), groups.end(), dominant);
  const auto isDominant = [&](const PDWordGroup& group) { return group.kind.vertical == dominant.vertical; };
  for (auto end = groups.begin(); end != groups.end();) {
    const auto first = std::find_if_not(end, groups.end(), isDominant);
    end = std::find_if(first, groups.end(), isDominant);
    if (first != end) sort(first, end, first->kind);
  }
}

/* These two compare the words of one block, for horizontal and for vertical writing. */
bool precedesInRows(PDWord first, PDWord second) {
  const Box a = first->box, b = second->box;
  if (a.middleY() <= b.top && b.middleY() <= a.top)
    return first->isReversed() ? a.left > b.left : a.left < b.left;
  return kindOf(*first).reversed ? a.top < b.top : a.top > b.top;
}

bool precedesInColumns(PDWord first, PDWord second) {
  const Box a = first->box, b = second->box;
  if (a.middleX() <= b.right && b.middleX() <= a.right)
    return first->isReversed() ? a.top > b.top : a.top < b.top;
  return kindOf(*first).reversed ? a.left > b.left : a.left < b.left;
}

/* Adds the words of `next` to `group` and returns true, if one of the blocks lies inside the other. */
bool PDWordGroupMerge(PDWordGroup& group, const PDWordGroup& next) {
  if (group.kind != next.kind ||
      !(BXFixedRectContains(&next.box, &group.box) || BXFixedRectContains(&group.box, &next.box)))
    return false;
  group.words.insert(group.words.end(), next.words.begin(), next.words.end());
  BXFixedRectUnion(&group.box, &group.box, &next.box);
  return true;
}

void absorbNestedBlocks(Groups& groups) {
  Groups outer;
  for (size_t n = 0; n < groups.size();) {
    PDWordGroup& group = outer.emplace_back(std::move(groups[n]));
    const size_t next = ++n;
    while (n < groups.size() && PDWordGroupMerge(group, groups[n])) ++n;
    if (n > next)
      std::stable_sort(group.words.begin(), group.words.end(),
                       group.kind.vertical ? precedesInColumns : precedesInRows);
  }
  groups = std::move(outer);
}

/* Marks all words of the block as vertical writing if any of them is. A word of one character (two bytes
 * of UTF-16) shows no direction, so it also takes the block's orientation. */
void adoptDirection(const PDWordGroup& group) {
  uint16_t writingMode = 0;
  for (const PDWord word : group.words) writingMode |= word->attrEx2 & kPDWordVerticalWriting;
  for (const PDWord word : group.words) {
    word->attrEx2 |= writingMode;
    if (word->length != 2 || word->isVertical() == group.kind.vertical) continue;
    word->attr ^= kPDWordVertical;
    word->attrEx |= kPDWordTurnedToBlock;
  }
}

void numberTable(WordList& list) {
  uint32_t index = 0;
  for (const PDWord word : list.xyTable) word->index = index++;
}

bool sharesLine(const PDWordRec& first, const PDWordRec& word) {
  const Box a = PDWordGetNthBoxUpright(first), b = PDWordGetNthBoxUpright(word);
  const int64_t third = b.height() / 3;
  return a.bottom == b.bottom || (b.bottom <= a.top - third && a.bottom <= b.top - third);
}

}  // namespace

void sortByBlocks(WordList& list) {
  Groups groups = gatherBlocks(list);
  if (!list.inStructureOrder) {
    sortBlocks(groups);
    absorbNestedBlocks(groups);
  }
  list.xyTable.clear();
  for (const PDWordGroup& group : groups) {
    adoptDirection(group);
    list.xyTable.insert(list.xyTable.end(), group.words.begin(), group.words.end());
  }
  numberTable(list);
}

void sortByLines(WordList& list) {
  Vector<PDWord>& table = list.xyTable;
  table.clear();
  for (PDWordRec& word : list.words) table.push_back(&word);
  std::stable_sort(table.begin(), table.end(), [](PDWord a, PDWord b) {
    return a->isVertical() ? a->box.left > b->box.left : a->box.bottom > b->box.bottom;
  });
  for (auto first = table.begin(); first != table.end();) {
    const auto end =
        std::find_if(first + 1, table.end(), [&](PDWord word) { return !sharesLine(**first, *word); });
    std::stable_sort(first, end, [](PDWord a, PDWord b) {
      return a->isVertical() ? a->box.top > b->box.top : a->box.left < b->box.left;
    });
    first = end;
  }
  numberTable(list);
}

}  // namespace tovk
