/* A word that a word finder has found. The record is plain data: what it points to lies in the pool of its
 * word list. Boxes, quads and positions are in page space.
 *
 * A "character offset" is a position in the page's text: the number of bytes of all strings that the page
 * shows before that position. */
#pragma once

#include <optional>
#include <span>

#include "support/memory.h"
#include "tovk/pdword.h"

namespace tovk {

inline constexpr size_t longestWord = 255; /* in bytes */

/* One byte of a word's text, with the properties of the character that the byte belongs to. */
struct PDWordChar {
  uint16_t type; /* kPDCharType bits */
  uint8_t text;
  uint8_t encFlags;
  BXFixed pos;     /* where this byte's character starts: x, or y in a vertical word */
  BXFixed advance; /* the character's advance (never 0) in its first byte; 0 in the others */
};

/* The `count` character offsets, from `first` on, that one byte of a word stands for. One PDF character
 * code may yield several bytes of a word; `count` is 0 in all but the first of those. */
struct ByteOffsets {
  uint32_t first, count;
};

struct PDWordBox {
  BXFixedRect box;
  uint16_t firstByte;
};

struct PDWordQuadNode {
  BXFixedQuad quad;
  uint16_t firstByte;
};

/* An inclusive range of character offsets. */
struct OffsetRange {
  uint32_t first, last;
  bool overlaps(OffsetRange other) const { return first <= other.last && other.first <= last; }
  bool touches(OffsetRange other) const {
    return first <= uint64_t{other.last} + 1 && other.first <= uint64_t{last} + 1;
  }
  void add(OffsetRange other) { *this = {std::min(first, other.first), std::max(last, other.last)}; }
};

struct PDWordRange {
  OffsetRange offsets;
  PDWordRange* next;
};

}  // namespace tovk

/* A change of style (font, size or color) within a word: from the byte at index `firstByte` on, the word
 * has the style at index `style` of the finder's StyleTable. */
struct PDStyleRec {
  PDStyleRec* next;
  uint32_t style;
  uint16_t firstByte;
  PDWordFinder finder;
};

struct PDWordRec {
  std::span<const tovk::PDWordChar> bytes() const { return {chars, length}; }
  bool isRotated() const { return attr & kPDWordRotated; }
  bool isVertical() const { return attr & kPDWordVertical; }
  bool isReversed() const { return attrEx & kPDWordReversed; }
  bool isUnicode() const { return attrEx & kPDWordUnicode; }
  bool hasIrregularOffsets() const { return attrEx & kPDWordIrregularOffsets; }

  /* A word that spans lines has one box for each line; this is the first. For a rotated word, this is the
   * bounding box of all its quads. */
  BXFixedRect box;
  const tovk::PDWordChar* chars;
  PDStyleRec* styleRuns;                /* list of the changes of style after the first byte */
  const tovk::PDWordBox* boxes;         /* unrotated word: the boxes after the first */
  const tovk::PDWordQuadNode* quads;    /* rotated word: all its quads */
  const tovk::ByteOffsets* byteOffsets; /* one for each byte; set only with kPDWordIrregularOffsets */
  /* Character offsets of the copies of this word (drawn for a shadow or fake bold) that were merged into
   * it. */
  tovk::PDWordRange* ranges;
  PDDoc doc;
  uint32_t charOffset;
  uint32_t index;  /* index in WordList::xyTable, the words sorted by position */
  uint32_t serial; /* index of the word in reading order */
  uint32_t style;
  uint32_t ocTag; /* identifies the layers that enclose the word; 0 outside all layers */
  int32_t runTag; /* the MCID, or -1 */
  uint32_t textHash;
  uint16_t attr, attrEx, attrEx2;
  uint8_t length;
  uint8_t quadCount;
};

namespace tovk {

/* ---- Boxes and quads ---- */

/* Returns one of the word's `quadCount` boxes. The word must not be rotated. */
inline const BXFixedRect& PDWordGetNthBox(const PDWordRec& word, size_t index) {
  return index == 0 ? word.box : word.boxes[index - 1].box;
}
/* Returns the word's first box; for a vertical word, with x and y swapped. */
BXFixedRect PDWordGetNthBoxUpright(const PDWordRec& word);
BXFixedQuad quadOf(const PDWordRec& word, size_t index);
/* Whether the word lies anywhere on the page. ActualText that stands for a picture does not; its box is all
 * zeros. */
inline bool hasPlace(const PDWordRec& word) {
  return (word.box.left | word.box.top | word.box.right | word.box.bottom) != 0;
}
/* Extends `box` to include the quad. */
void addQuad(BXFixedRect& box, const BXFixedQuad& quad);
/* Returns the quad of the character whose text includes the byte at index `byte`. The index must be less
 * than the word's length. */
BXFixedQuad characterQuadOf(const PDWordRec& word, size_t byte);

/* ---- Character offsets ---- */

ByteOffsets offsetsOfByte(const PDWordRec& word, size_t byte);
OffsetRange PDWordGetOffsetRange(const PDWordRec& word);
/* Returns one range for the whole word or, with kPDWordIrregularOffsets, one for each character code. */
Vector<OffsetRange> offsetRangesOf(const PDWordRec& word);
/* Returns the PDWordRec::attrEx bits, such as kPDWordIrregularOffsets, for a word whose bytes have these
 * character offsets. `offsets` must not be empty. */
uint16_t PDWordCheckOffsets(std::span<const ByteOffsets> offsets);
/* Clamps a character offset for the functions of the interface that report it in 16 bits. */
inline uint16_t shortOffset(uint32_t offset) { return static_cast<uint16_t>(std::min(offset, 0xFFFFu)); }

/* ---- Text ---- */

/* Returns the word's text without the bytes that have one of the kPDCharType bits in `leftOut`. */
String filteredText(const PDWordRec& word, uint32_t leftOut);
/* Terminates the text by two zero bytes at `buffer[length]`, as far as the buffer's `size` allows. */
void terminateWordText(char* buffer, size_t length, size_t size);

/* Call when the word `removed` is left out of a list. If a line break or space followed that word, marks
 * `previous` as followed by one. */
void passOnSeparator(const PDWordRec& removed, PDWordRec& previous);

}  // namespace tovk
