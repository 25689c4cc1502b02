/* The exported functions that read a word. */
#include <algorithm>

#include "support/errors.h"
#include "support/text/host_encodings.h"
#include "text/words/word.h"

using namespace tovk;

namespace {

/* Raises badParameter unless `given`. Cheaper than a full `edge` for accessors that run for every word and
 * fail only on a null pointer. */
void requireGiven(bool given) {
  // The raise sits inside `edge`, so only the failing path pays for it.
  if (!given) [[unlikely]]
    edge([] { BXRaise(err::badParameter); });
}

const PDWordRec& given(PDWord word) {
  requireGiven(word);
  return *word;
}

// Copies one field of each byte's record, at most `size` elements and not bytes. Elements of `out`
// beyond the word's length keep their old values, and a narrower T keeps only the low bits.
template <class T, class Field>
void copyField(PDWord word, Field PDWordChar::* field, T* out, size_t size) {
  requireGiven(word && out);
  const size_t count = std::min<size_t>(word->length, size);
  const PDWordChar* chars = word->chars;
  for (size_t n = 0; n < count; ++n) out[n] = static_cast<T>(chars[n].*field);
}

bool hasOffsetInfo(PDWord word) { return given(word).attrEx & kPDWordHasOffsetInfo; }

/* Returns how many bytes of the word's text, from index `byte` on, came from one PDF character code. */
uint32_t bytesOfCode(const PDWordRec& word, uint32_t byte) {
  // Without irregular offsets each code in the word has the same width, so `byte` does not matter.
  // Otherwise a count of 0 marks a byte that continues the code before it: counts 1, 0, 0, 1 give
  // 3 from byte 0. The result is at least 1, which the loops that step by it rely on to end.
  if (!word.hasIrregularOffsets()) return word.attrEx & kPDWordTwoBytesPerChar ? 2 : 1;
  uint32_t count = 1;
  while (uint64_t{byte} + count < word.length && word.byteOffsets[byte + count].count == 0) ++count;
  return count;
}

}  // namespace

/* ---- Text ---- */

uint8_t PDWordGetLength(PDWord word) { return given(word).length; }

// A negative size counts as 0. The result includes the terminating zero but never exceeds the
// buffer: a word of 5 bytes gives 6 with room for 10, and 4 with room for 4.
int16_t PDWordGetString(PDWord word, char* buffer, int16_t size) {
  const auto room = static_cast<size_t>(std::max<int16_t>(size, 0));
  // This must come first, as it raises on a null word or buffer before `word->length` is read
  // below.
  copyField(word, &PDWordChar::text, buffer, room);
  terminateWordText(buffer, word->length, room);
  return static_cast<int16_t>(std::min(size_t{word->length} + 1, room));
}

void PDWordGetBXText(PDWord word, uint32_t leftOut, BXText text) {
  edge([&] {
    require(word && text);
    // UINT32_MAX selects the default, which leaves out only ignorable characters; other values
    // pass through as the mask of types.
    const String bytes =
        filteredText(*word, leftOut == UINT32_MAX ? uint32_t{kPDCharTypeIgnorable} : leftOut);
    const auto length = static_cast<int32_t>(bytes.size());
    if (word->isUnicode())
      BXTextSetSizedUnicode(text, bytes.data(), kBXTextUTF16BE, length);
    else
      BXTextSetSizedEncoded(text, bytes.data(), length, hostEncoding());
  });
}

void PDWordGetCharacterTypes(PDWord word, uint16_t* types, uint16_t size) {
  copyField(word, &PDWordChar::type, types, size);
}

void PDWordGetCharEncFlags(PDWord word, uint32_t* flags, uint32_t size) {
  copyField(word, &PDWordChar::encFlags, flags, size);
}

/* ---- Attributes ---- */

uint16_t PDWordGetAttr(PDWord word) { return given(word).attr; }

uint16_t PDWordGetAttrEx(PDWord word, uint32_t group) {
  requireGiven(word);
  // An unknown group reads as 0, like a group with no bits set.
  return group == 0 ? word->attr : group == 1 ? word->attrEx : group == 2 ? word->attrEx2 : 0;
}

/* ---- Character offsets ---- */

uint16_t PDWordGetCharOffset(PDWord word) { return shortOffset(given(word).charOffset); }

uint32_t PDWordGetCharOffsetEx(PDWord word, uint32_t byte, uint32_t* byteCount, uint32_t* offsetCount) {
  // hasOffsetInfo raises on a null word, so it has to stay ahead of `word->length`.
  const bool known = hasOffsetInfo(word), inside = byte < word->length;
  // The fallback is the word's own offset, with a count of 0 for a byte past the end, or 1 when
  // the word has no offset information.
  const ByteOffsets offsets =
      known && inside ? offsetsOfByte(*word, byte) : ByteOffsets{word->charOffset, known ? 0u : 1u};
  // Without offset information the rest of the word counts as one piece: byte 2 of 6 gives 4.
  if (byteCount) *byteCount = known ? bytesOfCode(*word, byte) : inside ? word->length - byte : 0;
  if (offsetCount) *offsetCount = offsets.count;
  return offsets.first;
}

int8_t PDWordGetCharDelta(PDWord word) {
  requireGiven(word);
  return 0;
}

uint32_t PDWordGetNumHiliteChar(PDWord word) {
  // Such a word is highlighted as a whole, hence one character, whose byte index is 0 in the
  // function below.
  if (!hasOffsetInfo(word)) return 1;
  uint32_t count = 0;
  for (uint32_t byte = 0; byte < word->length; byte += bytesOfCode(*word, byte)) ++count;
  return count;
}

uint32_t PDWordGetByteIdxFromHiliteChar(PDWord word, uint32_t character) {
  if (!hasOffsetInfo(word)) return 0;
  // Steps by whole codes as the count above does, so the two agree: with two-byte codes, character
  // 1 begins at byte 2.
  for (uint32_t byte = 0; byte < word->length; byte += bytesOfCode(*word, byte))
    if (character-- == 0) return byte;
  // An index that is too large gives the same 0 as the first character; compare with
  // PDWordGetNumHiliteChar to tell them apart.
  return 0;
}

/* ---- Boxes and quads ---- */

BXBool PDWordIsRotated(PDWord word) { return given(word).attr & kPDWordRotated; }

int16_t PDWordGetNumQuads(PDWord word) { return given(word).quadCount; }

BXBool PDWordGetNthQuad(PDWord word, uint16_t index, BXFixedQuad* quad) {
  requireGiven(word && quad);
  // `quad` is left untouched in this case.
  if (index >= word->quadCount) return false;
  *quad = quadOf(*word, index);
  return true;
}

BXBool PDWordGetCharQuad(PDWord word, uint32_t byte, BXFixedQuad* quad) {
  if (byte >= given(word).length) return false;
  if (quad) *quad = characterQuadOf(*word, byte);
  // With offset information, false also marks a byte without an advance of its own, though `quad`
  // has been filled by then. Only a byte past the end leaves it unwritten.
  return !hasOffsetInfo(word) || word->chars[byte].advance != 0;
}

/* ---- For plug-ins ---- */

extern "C" {

struct PDWordRunTagRec {
  int32_t mcid;
  BXBool artifactOrReplaced;
};

uint16_t PDWordGetSecondAttr(PDWord word) { return given(word).attrEx; }

// Returns the value stored, which can differ from `attr` in the protected bit. The right side of
// the assignment is evaluated first, so `given` checks the word before it is written to.
uint16_t PDWordSetAttr(PDWord word, uint16_t attr) {
  /* kPDWordRotated says whether the word's `boxes` or its `quads` are valid, so clients may not change
   * that bit. */
  word->attr = (given(word).attr & kPDWordRotated) | (attr & ~kPDWordRotated);
  return word->attr;
}

void PDWordGetCharEncFlagBytes(PDWord word, uint8_t* flags, uint16_t size) {
  // Keeps the low 8 bits of each flag value; PDWordGetCharEncFlags gives all 32.
  copyField(word, &PDWordChar::encFlags, flags, size);
}

void PDWordGetRunTag(PDWord word, int32_t index, PDWordRunTagRec* tag) {
  // The word holds a single tag, so every index from 0 up gives the same answer.
  requireGiven(word && tag && index >= 0);
  *tag = {word->runTag, (word->attrEx & kPDWordArtifactOrReplaced) != 0};
}

}  // extern "C"
