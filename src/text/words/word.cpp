/*
 * Computes where a word and its characters lie on the page, and which character offsets its bytes
 * stand for. Unrotated words store boxes, which are turned into quads on demand; rotated words
 * store quads, from which a character is cut by interpolation. Offsets are looked up per byte just
 * for irregular words: PDWordCheckOffsets recognizes the regular patterns, and offsetsOfByte
 * recomputes those from charOffset and two attrEx bits. The last functions copy text and pass on
 * separators.
 */
#include "text/words/word.h"

#include <algorithm>
#include <cmath>

#include "support/geometry/fixed.h"

namespace tovk {
namespace {

// The corners follow the text: p0 to p1 is one side in reading direction, p2 to p3 the opposite
// one. Vertical text runs from bottom to top, or from top to bottom if reversed.
BXFixedQuad PDWordQuadFromRect(const PDWordRec& word, const BXFixedRect& box) {
  const BXFixedPoint leftTop = {box.left, box.top}, rightTop = {box.right, box.top};
  const BXFixedPoint leftBottom = {box.left, box.bottom}, rightBottom = {box.right, box.bottom};
  if (word.isVertical())
    return word.isReversed() ? BXFixedQuad{rightTop, rightBottom, leftTop, leftBottom}
                             : BXFixedQuad{leftBottom, leftTop, rightBottom, rightTop};
  return word.isReversed() ? BXFixedQuad{rightBottom, leftBottom, rightTop, leftTop}
                           : BXFixedQuad{leftTop, rightTop, leftBottom, rightBottom};
}

// Picks the last piece that begins at or before the byte: with pieces at 0, 4 and 9, byte 6 gives
// 1. `boxes` leaves out the first box, hence n - 1.
size_t quadIndexOfByte(const PDWordRec& word, size_t byte) {
  const auto firstByte = [&](size_t n) {
    return word.isRotated() ? word.quads[n].firstByte : word.boxes[n - 1].firstByte;
  };
  size_t index = 0;
  while (index + 1 < word.quadCount && firstByte(index + 1) <= byte) ++index;
  return index;
}

/* Returns the point that lies the fraction `part` of the way from `a` to `b`. */
BXFixedPoint between(BXFixedPoint a, BXFixedPoint b, double part) {
  return {static_cast<BXFixed>(std::lerp(static_cast<double>(a.h), b.h, part)),
          static_cast<BXFixed>(std::lerp(static_cast<double>(a.v), b.v, part))};
}

/* Returns the part of a piece of a rotated word that the character beginning at `byte` covers. */
BXFixedQuad cutToCharacter(const PDWordRec& word, const PDWordQuadNode& piece, size_t byte) {
  const BXFixedQuad& quad = piece.quad;
  const double dx = static_cast<double>(quad.p1.h) - quad.p0.h;
  const double dy = static_cast<double>(quad.p1.v) - quad.p0.v;
  // A side without length would make the divisions below divide by zero.
  if (dx == 0 && dy == 0) return quad;
  const PDWordChar &first = word.chars[piece.firstByte], &character = word.chars[byte];
  const double distance = static_cast<double>(character.pos) - first.pos;
  // `pos` is a coordinate, so the distance is divided by the signed extent on one axis: from x =
  // 100 to 60, a character at 90 gives -10 / -40 = 0.25.
  const double start = std::clamp(distance / (dx != 0 ? dx : dy), 0.0, 1.0);
  // The advance is divided by the full length of the slanted side: with dx = 30 and dy = 40, an
  // advance of 10 adds 0.2.
  const double end = std::min(start + character.advance / std::hypot(dx, dy), 1.0);
  return {between(quad.p0, quad.p1, start), between(quad.p0, quad.p1, end), between(quad.p2, quad.p3, start),
          between(quad.p2, quad.p3, end)};
}

}  // namespace

BXFixedRect PDWordGetNthBoxUpright(const PDWordRec& word) {
  const BXFixedRect& box = word.box;
  if (!word.isVertical()) return box;
  return {box.top, std::max(box.left, box.right), box.bottom, std::min(box.left, box.right)};
}

void addQuad(BXFixedRect& box, const BXFixedQuad& quad) {
  for (const BXFixedPoint point : {quad.p0, quad.p1, quad.p2, quad.p3})
    box = {std::min(box.left, point.h), std::max(box.top, point.v), std::max(box.right, point.h),
           std::min(box.bottom, point.v)};
}

BXFixedQuad quadOf(const PDWordRec& word, size_t index) {
  return word.isRotated() ? word.quads[index].quad : PDWordQuadFromRect(word, PDWordGetNthBox(word, index));
}

BXFixedQuad characterQuadOf(const PDWordRec& word, size_t byte) {
  // Without positions of characters, the first byte gets the first quad and any other byte the
  // last.
  if (!(word.attrEx & kPDWordHasOffsetInfo)) return quadOf(word, byte == 0 ? 0 : word.quadCount - 1);
  const size_t index = quadIndexOfByte(word, byte);
  while (byte > 0 && word.chars[byte].advance == 0) --byte;
  if (word.isRotated()) return cutToCharacter(word, word.quads[index], byte);

  const PDWordChar& first = word.chars[byte];
  // A position of 50 and an advance of 8 cover 50 to 58, or 42 to 50 in a reversed word, so the
  // ends are sorted below.
  const BXFixed end = BXFixedAddClamped(first.pos, word.isReversed() ? -first.advance : first.advance);
  BXFixedRect box = PDWordGetNthBox(word, index);
  (word.isVertical() ? box.bottom : box.left) = std::min(first.pos, end);
  (word.isVertical() ? box.top : box.right) = std::max(first.pos, end);
  return PDWordQuadFromRect(word, box);
}

ByteOffsets offsetsOfByte(const PDWordRec& word, size_t byte) {
  if (word.hasIrregularOffsets()) return word.byteOffsets[byte];
  const uint32_t bytesPerChar = word.attrEx & kPDWordTwoBytesPerChar ? 2 : 1;
  const uint32_t offsetsPerChar = word.attrEx & kPDWordTwoOffsetsPerChar ? 2 : 1;
  // With two bytes and one offset per character and a charOffset of 100, byte 4 gives {102, 1} and
  // byte 5 gives {102, 0}. Dividing before multiplying rounds down to the character's start.
  return {word.charOffset + static_cast<uint32_t>(byte) / bytesPerChar * offsetsPerChar,
          byte % bytesPerChar == 0 ? offsetsPerChar : 0};
}

OffsetRange PDWordGetOffsetRange(const PDWordRec& word) {
  OffsetRange range = {word.charOffset, word.charOffset};
  // Bytes with a count of 0 are skipped, as their last offset would lie before their first. If no
  // byte has offsets, the range is charOffset alone.
  for (size_t byte = 0; byte < word.length; ++byte)
    if (const ByteOffsets offsets = offsetsOfByte(word, byte); offsets.count > 0)
      range.add({offsets.first, offsets.first + offsets.count - 1});
  return range;
}

Vector<OffsetRange> offsetRangesOf(const PDWordRec& word) {
  Vector<OffsetRange> ranges;
  if (word.hasIrregularOffsets()) {
    for (const ByteOffsets& offsets : std::span(word.byteOffsets, word.length))
      if (offsets.count > 0) ranges.push_back({offsets.first, offsets.first + offsets.count - 1});
  }
  /* An ActualText may yield several words. Those after the first have no character offsets of their own,
   * so no range was found above; they share the first word's range. */
  if (ranges.empty()) ranges.push_back(PDWordGetOffsetRange(word));
  return ranges;
}

// offsetsOfByte can rebuild these offsets for a regular word only if the word's charOffset equals
// offsets[0].first.
uint16_t PDWordCheckOffsets(std::span<const ByteOffsets> offsets) {
  const uint32_t count = offsets[0].count;
  if (count != 1 && count != 2) return kPDWordIrregularOffsets;
  const bool inPairs = offsets.size() % 2 == 0 && offsets[1].count == 0;
  const uint16_t form = (count == 2 ? kPDWordTwoOffsetsPerChar : 0) | (inPairs ? kPDWordTwoBytesPerChar : 0);
  uint32_t expected = offsets[0].first;
  // {7, 2}, {9, 0}, {9, 2}, {11, 0} passes as pairs with two offsets each. {7, 1}, {8, 1}, {10, 1}
  // fails, since 9 was expected.
  for (size_t byte = 0; byte < offsets.size(); byte += inPairs ? 2 : 1) {
    const bool fits = offsets[byte].first == expected && offsets[byte].count == count &&
                      (!inPairs || offsets[byte + 1].count == 0);
    if (!fits) return form | kPDWordIrregularOffsets;
    expected += count;
  }
  return form;
}

String filteredText(const PDWordRec& word, uint32_t leftOut) {
  String text;
  for (const PDWordChar& byte : word.bytes())
    if (!(byte.type & leftOut)) text += static_cast<char>(byte.text);
  return text;
}

void terminateWordText(char* buffer, size_t length, size_t size) {
  // With a size of 10, a length of 9 leaves room for one zero and a length of 10 for none.
  if (length < size) buffer[length] = 0;
  if (length + 1 < size) buffer[length + 1] = 0;
}

void passOnSeparator(const PDWordRec& removed, PDWordRec& previous) {
  previous.attr |= removed.attr & (kPDWordBeforeLineBreak | kPDWordBeforeSpace);
  previous.attrEx |= removed.attrEx & kPDWordLastOnLine;
  previous.attrEx2 |= removed.attrEx2 & kPDWordBeforeSpaceOrGap;
}

}  // namespace tovk
