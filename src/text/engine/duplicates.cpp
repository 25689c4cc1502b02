/* Merges words that are drawn twice for a shadow or fake bold. It takes one pass: each word that is kept
 * goes into a hash table, keyed by its text and by the grid cell of its top left corner. */
#include <algorithm>
#include <bit>

#include "support/geometry/fixed_geometry.h"
#include "text/engine/word_tables.h"

namespace tovk {
namespace {

/* Returns how far apart two copies of the word may lie: an eighth of its height, in 16.16 page units. */
int64_t toleranceOf(const PDWordRec& word) {
  const BXFixedRect& box = word.box;
  return (word.isVertical() ? int64_t{box.right} - box.left : int64_t{box.top} - box.bottom) / 8;
}

/* Whether the two words have the same text, style and layer, and nearly the same position. */
bool PDWordCompareDuplicate(const PDWordRec& a, const PDWordRec& b) {
  if (a.textHash != b.textHash || a.length != b.length || a.style != b.style || a.ocTag != b.ocTag ||
      (a.attr ^ b.attr) & (kPDWordRotated | kPDWordVertical))
    return false;
  /* The words of one ActualText share a character offset and a box without being duplicates. */
  if (a.charOffset == b.charOffset) return false;
  const int64_t tolerance = toleranceOf(a);
  return std::abs(int64_t{a.box.left} - b.box.left) <= tolerance &&
         std::abs(int64_t{a.box.top} - b.box.top) <= tolerance &&
         std::ranges::equal(a.bytes(), b.bytes(), {}, &PDWordChar::text, &PDWordChar::text);
}

/* Words with an empty box (no geometry, or a font without widths) can share a position without being
 * duplicates. */
bool canBeDuplicate(const PDWordRec& word) {
  return word.box.left != word.box.right && word.box.top != word.box.bottom;
}

class PlacedWords {
 public:
  explicit PlacedWords(size_t capacity) : slots_(std::bit_ceil(2 * capacity + 1)) {}

  PDWord findDuplicateOf(const PDWordRec& word) const {
    const int64_t tolerance = toleranceOf(word), left = word.box.left, top = word.box.top;
    const int shift = cellShiftOf(word);
    for (int64_t x = (left - tolerance) >> shift; x <= (left + tolerance) >> shift; ++x)
      for (int64_t y = (top - tolerance) >> shift; y <= (top + tolerance) >> shift; ++y)
        for (size_t slot = slotOf(word, x, y); slots_[slot]; slot = (slot + 1) & (slots_.size() - 1))
          if (PDWordCompareDuplicate(*slots_[slot], word)) return slots_[slot];
    return nullptr;
  }

  void add(PDWordRec& word) {
    constexpr int longestSearch = 64; /* probe limit against crafted files; beyond it the word is not added */
    const int shift = cellShiftOf(word);
    size_t slot = slotOf(word, int64_t{word.box.left} >> shift, int64_t{word.box.top} >> shift);
    for (int step = 0; slots_[slot]; slot = (slot + 1) & (slots_.size() - 1))
      if (++step == longestSearch) return;
    slots_[slot] = &word;
  }

 private:
  /* Returns log2 of the grid cell size. A cell is 16 to 32 times as wide as the distance allowed between
   * duplicates, so a search seldom needs a second cell. */
  static int cellShiftOf(const PDWordRec& word) {
    return static_cast<int>(std::bit_width(static_cast<uint64_t>(toleranceOf(word)))) + 4;
  }

  size_t slotOf(const PDWordRec& word, int64_t x, int64_t y) const {
    constexpr uint64_t mixer = 0x9E3779B97F4A7C15;
    uint64_t hash = word.textHash;
    for (const int64_t part : {x, y, int64_t{word.style}, int64_t{word.ocTag}})
      hash = (hash + static_cast<uint64_t>(part)) * mixer;
    return (hash >> 32) & (slots_.size() - 1);
  }

  Vector<PDWord> slots_;
};

void PDWordAddRange(PDWordRec& word, OffsetRange offsets, PDWordStrPool& pool) {
  if (word.ranges && word.ranges->offsets.touches(offsets)) return word.ranges->offsets.add(offsets);
  const PDWordRange node = {offsets, word.ranges};
  word.ranges = pool.PDWordStrPoolAdd(&node, 1);
}

void PDWordMergeDuplicate(PDWordRec& kept, const PDWordRec& duplicate, PDWordStrPool& pool) {
  BXFixedRectUnion(&kept.box, &kept.box, &duplicate.box);
  kept.attr |= duplicate.attr;
  for (const OffsetRange offsets : offsetRangesOf(duplicate)) PDWordAddRange(kept, offsets, pool);
}

}  // namespace

void mergeDuplicateWords(WordList& list) {
  Vector<PDWordRec>& words = list.words;
  PlacedWords placed(words.size());
  size_t kept = 0;
  for (size_t n = 0; n < words.size(); ++n) {
    const bool hasPlace = canBeDuplicate(words[n]);
    if (const PDWord original = hasPlace ? placed.findDuplicateOf(words[n]) : nullptr) {
      PDWordMergeDuplicate(*original, words[n], list.pool);
      passOnSeparator(words[n], words[kept - 1]);
      continue;
    }
    if (kept != n) words[kept] = words[n];
    if (hasPlace) placed.add(words[kept]);
    ++kept;
  }
  if (kept == words.size()) return;
  words.resize(kept);
  list.renumber();
}

}  // namespace tovk
