/*
 * Turns spans of decoded characters into the word records of a list. For each word, begin resets
 * the record, then each kept character extends the word's pieces, notes a style change and appends
 * its encoded bytes, in that order, because pieces and style nodes store the current byte length
 * as their start. After the last character the break attributes are settled, and storing the word
 * computes its boxes or quads, tests it against the crop box and copies the buffers to the list's
 * pool. The buffers are reused from word to word; a line break still owed is the one thing carried
 * over to the next.
 */
#include "text/engine/word_writer.h"

#include <utility>

#include "support/geometry/fixed.h"
#include "support/geometry/fixed_geometry.h"
#include "support/text/host_encodings.h"
#include "support/text/unicode.h"
#include "text/finder/finder.h"

namespace tovk {
namespace {

constexpr char32_t lastSingleUnit = 0xFFFF;

/* Converts to 16.16, clamping to the range of BXFixed; NaN becomes fixedMin. */
BXFixed toFixed(double number) {
  // The product and the clamp use double, which holds each 32-bit integer exactly. A cast of a
  // number outside the integer's range would be undefined. For example, 1.5 becomes 98304.
  const double scaled = number * fixedOne;
  return scaled > fixedMin ? static_cast<BXFixed>(std::min<double>(scaled, fixedMax)) : fixedMin;
}

BXFixedPoint toFixed(graphics::Point point) { return {toFixed(point.x), toFixed(point.y)}; }

/* Returns the PDWordRec::attr bits that a word gets for containing a character whose kPDCharType bits are
 * `type`. */
uint16_t PDWordCharTypeFromClass(uint32_t type, bool isFirst) {
  constexpr uint32_t alphanumeric = kPDCharTypeLetter | kPDCharTypeUpperCase | kPDCharTypeDigit;
  // These bits have the same values in both sets, so they are copied without a mapping.
  uint16_t attr = type & (alphanumeric | kPDCharTypePunctuation | kPDCharTypeHyphen);
  if (!(type & alphanumeric)) attr |= kPDWordHasNonAlphanumeric;
  // The line break bit is provisional here: addBytes may take it back for this character, and
  // setEnding decides on it for the word.
  if (type & kPDCharTypeIgnorable) attr |= kPDWordHasIgnorable | kPDWordBeforeLineBreak;
  if (type & kPDCharTypeUnmapped) attr |= kPDWordHasUnmapped;
  if (isFirst && type & (kPDCharTypePunctuation | kPDCharTypeUnmapped)) attr |= kPDWordStartsWithPunctuation;
  return attr;
}

/* Gives all bytes of one character its character offset. Only the first byte gets the count of offsets. */
void PDWordSetByteOffsets(std::span<ByteOffsets> bytes, const PDTextRunChar& character) {
  // For a character of two source bytes at offset 120 that is written as four bytes, the entries
  // are {120, 2} and then three times {120, 0}, so the counts add up to the source length.
  ByteOffsets offsets = {character.offset, character.byteCount};
  for (ByteOffsets& byte : bytes) {
    byte = offsets;
    offsets.count = 0;
  }
}

BXFixedRect PDWordBoxFromQuads(std::span<const PDWordQuadNode> nodes) {
  // Starts inside out, with left and bottom at the maximum and top and right at the minimum, so
  // that the first quad sets all four sides. Without a node it would stay that way; the caller has
  // at least one piece.
  BXFixedRect box = {fixedMax, fixedMin, fixedMin, fixedMax};
  for (const PDWordQuadNode& node : nodes) addQuad(box, node.quad);
  return box;
}

}  // namespace

WordWriter::WordWriter(PDWordFinderRec& owner, WordList& words, const BXFixedRect& cropBox, bool unicode)
    : finder(owner),
      list(words),
      chain(owner.chain),
      cropBox_(cropBox),
      unicode_(unicode || owner.outputMode == OutputMode::unicode) {}

WordWriter::~WordWriter() {
  chain.clear(list.isProtected);
  // The buffer still holds the bytes of the last words after they are stored, so for a protected
  // list it is overwritten too.
  if (list.isProtected) wipe(chars_, sizeof chars_);
}

// Skips leading dropped characters because writeOne takes its start values from a character that
// is kept. A text longer than longestWord becomes several words, and a span of dropped characters
// alone writes none.
void WordWriter::write(std::span<const PDTextRunChar> characters, uint32_t ending) {
  while (!characters.empty())
    characters = characters.subspan(characters[0].has(kDropped) ? 1 : writeOne(characters, ending));
}

/* Writes one word from the start of `characters`. Returns the number of characters consumed. */
size_t WordWriter::writeOne(std::span<const PDTextRunChar> characters, uint32_t ending) {
  const auto encodeAsUnicode = [](const PDTextRunChar& character) {
    const auto high = [](char32_t unit) { return static_cast<uint8_t>(unit >> 8); };
    const auto low = [](char32_t unit) { return static_cast<uint8_t>(unit); };
    const uint8_t encFlags = character.has(kWithoutText) ? kPDCharWithoutText : kPDCharMapped;
    const char32_t code = character.code;
    if (code <= lastSingleUnit) return Encoded{{high(code), low(code)}, 2, encFlags};
    String16 pair;
    // Codes above 0xFFFF become a surrogate pair, high byte first: U+1F600 gives D8 3D DE 00.
    appendUTF16(pair, code);
    return Encoded{{high(pair[0]), low(pair[0]), high(pair[1]), low(pair[1])}, 4, encFlags};
  };

  begin(characters[0]);
  const PDTextRunChar* last = nullptr;
  size_t taken = 0;
  for (; taken < characters.size(); ++taken) {
    const PDTextRunChar& character = characters[taken];
    if (character.has(kDropped)) continue;
    const Encoded encoded = unicode_ ? encodeAsUnicode(character) : encodeAsBytes(character);
    // Stops before a character that does not fit whole, so its bytes are never divided between two
    // words. As dropped characters are passed over above, the rest begins with a kept one and
    // yields another word, which gets the real ending.
    if (word_.length + encoded.length > int{longestWord}) break;
    const PDTextRun& run = chain.runOf(character);
    // A character after a join, a turn or a line end needs a new piece, since one box over both
    // sides would cover unrelated text. Runs without a box add no piece.
    if (run.hasBox) PDWordBoxesForRun(character, run, last && last->has(kJoins | kTurns | kLineEnds));
    if (last && last->run != character.run) PDWordStyleTransition(run.styleIndex);
    addBytes(character, run, encoded);
    last = &character;
  }
  // A word cut for its length gets an ending of 0, which marks it as touching the next one. `last`
  // is set because the first character is kept and fits into an empty word.
  setEnding(*last, taken == characters.size() ? ending : 0);
  PDWordStoreWord();
  return taken;
}

// The first character alone decides the word's direction, layer and initial style. The quad count
// of 1 stands for words that get no piece. owesLineBreak_ must not be reset here, as it comes from
// the word before.
void WordWriter::begin(const PDTextRunChar& first) {
  const PDTextRun& run = chain.runOf(first);
  word_ = {.doc = finder.doc,
           .charOffset = first.offset,
           .style = run.styleIndex,
           .ocTag = run.ocTag,
           .runTag = run.mcid,
           .quadCount = 1};
  if (run.isVertical()) word_.attr |= kPDWordVertical;
  if (run.isReversed() != first.has(kRightToLeft)) word_.attrEx |= kPDWordReversed;
  if (run.isArtifact || run.isReplacement) word_.attrEx |= kPDWordArtifactOrReplaced;
  if (first.has(kAfterForcedBreak)) word_.attrEx |= kPDWordAfterForcedBreak;
  if (unicode_) word_.attrEx |= kPDWordUnicode;
  if (run.verticalWriting) word_.attrEx2 |= kPDWordVerticalWriting;
  if (first.has(kRightToLeft) || run.mirrored) word_.attrEx2 |= kPDWordRightToLeft;
  lastStyle_ = nullptr;
  pieces_.clear();
}

// Tries the font's output code first, then a fallback that depends on the output mode. What is not
// a true conversion gets flags other than kPDCharMapped, from which addBytes marks the word as
// having an encoding problem.
WordWriter::Encoded WordWriter::encodeAsBytes(const PDTextRunChar& character) const {
  if (character.has(kWithoutText))
    return {{static_cast<uint8_t>(character.sourceCode)}, 1, kPDCharWithoutText};
  PDWordFontInfo* font = chain.runOf(character).fontInfo;
  const bool toHost = finder.outputMode == OutputMode::host;
  /* The output encoding of a finder for host text is the Western one, whatever the client has set. */
  const bool hasOutputCodes = !toHost || hostEncoding() == 0;
  if (font && hasOutputCodes && !(toHost && chain.runOf(character).isReplacement)) {
    if (const std::optional<uint8_t> code = font->PDWordFontInfoOutputCode(character))
      return {{*code}, 1, kPDCharMapped};
    // The font has no code for the character, so a space holds its place and the word keeps a byte
    // for it.
    if (!toHost) return {{' '}, 1, kPDCharReplaced};
  }
  // Without font information the code itself serves if it fits into a byte: U+00E9 gives E9, while
  // U+4E2D gives a space. Both are flagged as raw.
  if (!toHost)
    return {{static_cast<uint8_t>(character.code < 256 ? character.code : ' ')}, 1, kPDCharRawCode};

  String16 units;
  appendUTF16(units, character.code);
  const String bytes = toHostEncoding(hostEncoding(), units);
  // The space remains if the host encoding yields no bytes.
  Encoded encoded = {{' '}, 1, kPDCharReplaced};
  if (!bytes.empty()) {
    const size_t length = bytes.copy(reinterpret_cast<char*>(encoded.bytes), sizeof encoded.bytes);
    encoded.length = static_cast<uint8_t>(length);
    encoded.encFlags = kPDCharMapped;
  }
  return encoded;
}

inline void WordWriter::addBytes(const PDTextRunChar& character, const PDTextRun& run,
                                 const Encoded& encoded) {
  // The finder's own table, if any, overrides the classes for codes below 256.
  uint32_t type =
      finder.charTypes && character.code < 256 ? finder.charTypes[character.code] : character.classes;
  // A hyphen that joins two halves is no longer a hyphen of the word, but a character to ignore.
  if (character.has(kJoins)) type = (type & ~kPDCharTypeHyphen) | kPDCharTypeIgnorable;
  if (character.is(kCharTatweel)) type |= kPDCharTypeIgnorable;
  if (encoded.encFlags != kPDCharMapped) {
    type |= kPDCharTypeUnmapped;
    word_.attrEx |= kPDWordHasEncodingProblem;
  }
  size_t at = word_.length;
  uint16_t attr = PDWordCharTypeFromClass(type, at == 0);
  /* A tatweel stands within a line, and so may a soft hyphen, except in the legacy engine. */
  if (character.is(kCharTatweel) || !(character.has(kJoins) || finder.usesLegacyEngine()))
    attr &= ~kPDWordBeforeLineBreak;
  word_.attr |= attr;
  // Hashes the character codes, not the bytes, so the hash does not depend on the output encoding.
  word_.textHash = word_.textHash * 31 + character.code;
  word_.length += encoded.length;

  /* A word may hold characters of both directions, but has only one itself. */
  const bool againstRun = run.isReversed() != static_cast<bool>(word_.attrEx & kPDWordReversed);
  // Where the word reads against its run, a character starts at its far end.
  const float along = againstRun ? character.end() : character.position;
  const graphics::Point start = run.pointAt(along, run.baseline);
  // The advance is at least 1, even for a zero-width character, because 0 is what the further
  // bytes of a character get below.
  PDWordChar byte = {static_cast<uint16_t>(type), 0, encoded.encFlags,
                     toFixed(run.isVertical() ? start.y : start.x), std::max(toFixed(character.advance), 1)};
  PDWordSetByteOffsets(std::span(offsets_).subspan(at, encoded.length), character);
  for (size_t n = 0; n < encoded.length; ++n, ++at) {
    byte.text = encoded.bytes[n];
    chars_[at] = byte;
    byte.advance = 0;
  }
}

inline void WordWriter::PDWordBoxStart(const PDTextRunChar& character, const PDTextRun& run) {
  // The piece points to its run in the chain, so the runs must stay in place until the word is
  // stored.
  pieces_.push_back({&run, character.position, character.end(), run.bottom, run.top, word_.length});
  if (run.isRotated() || run.orientation != pieces_[0].run->orientation) word_.attr |= kPDWordRotated;
}

// Taking the extremes works for characters that come in either direction. The positions can be
// compared because the caller has checked that the runs share a direction.
inline void WordWriter::PDWordExtendBox(const PDTextRunChar& character, const PDTextRun& run) {
  Piece& piece = pieces_.back();
  piece.start = std::min(piece.start, character.position);
  piece.end = std::max(piece.end, character.end());
  piece.bottom = std::min(piece.bottom, run.bottom);
  piece.top = std::max(piece.top, run.top);
}

/* Makes the word's pieces cover the character, by starting a new piece or by extending the last one. */
inline void WordWriter::PDWordBoxesForRun(const PDTextRunChar& character, const PDTextRun& run,
                                          bool newPiece) {
  if (newPiece || pieces_.empty() || !pieces_.back().run->hasDirectionOf(run))
    PDWordBoxStart(character, run);
  else
    PDWordExtendBox(character, run);
}

void WordWriter::PDWordStyleTransition(uint32_t style) {
  // Compares with the style in force, not the word's first: styles 3, 5, 5, 3 give two nodes, for
  // 5 and for 3.
  if (style == (lastStyle_ ? lastStyle_->style : word_.style)) return;
  const PDStyleRec change = {nullptr, style, word_.length, &finder};
  PDStyleRec* node = list.pool.PDWordStrPoolAdd(&change, 1);
  (lastStyle_ ? lastStyle_->next : word_.styleRuns) = node;
  lastStyle_ = node;
}

/* Sets the attributes that describe what follows the word. `last` is its last character, and `ending` has
 * the RunCharFlag bits of the break. */
void WordWriter::setEnding(const PDTextRunChar& last, uint32_t ending) {
  if (ending & kWhiteSpace) word_.attr |= kPDWordBeforeSpace;
  if (ending & (kWhiteSpace | kGapFollows)) word_.attrEx2 |= kPDWordBeforeSpaceOrGap;
  if (!(ending & kApart)) word_.attrEx |= kPDWordTouchesNext;
  if (ending & kCutInString) word_.attr |= kPDWordCutInString;
  // Each byte of a character has the same type, so the last byte tells that of the last character.
  // The word must not be empty.
  if (chars_[word_.length - 1].type & kPDCharTypePunctuation) word_.attr |= kPDWordEndsWithPunctuation;

  /* A word that a hyphen joins over two lines ends its line, but what touches it belongs there too: "the-"
   * and "art" after "state-of-". */
  if (std::exchange(owesLineBreak_, false)) word_.attr |= kPDWordBeforeLineBreak;
  // The word touches the next one, so the mark moves on. If that word touches its neighbor too, it
  // passes the mark on again, until a space, a gap or a line end follows.
  if (word_.attr & kPDWordBeforeLineBreak && !(ending & (kWhiteSpace | kGapFollows | kLineEnds)) &&
      !finder.usesLegacyEngine()) {
    word_.attr &= ~kPDWordBeforeLineBreak;
    owesLineBreak_ = true;
  }
  if (!(word_.attr & kPDWordBeforeLineBreak) && !(ending & kLineEnds)) return;
  word_.attrEx |= kPDWordLastOnLine;
  // In tagged text a soft line end is no break of the content: the word stays the last on its
  // line, but loses the line break mark.
  if (list.inStructureOrder && !chain.runOf(last).isArtifact && !(ending & kHardLineEnd)) {
    word_.attr &= ~kPDWordBeforeLineBreak;
    return;
  }
  word_.attr |= kPDWordBeforeLineBreak;
  if (isIdeographOrKana(last.code)) word_.attrEx |= kPDWordLineEndsInIdeograph;
}

// The first box goes into the word itself and only further ones into the pool, with the byte where
// each begins. Corners are sorted because the run's orientation may turn start and end around.
void WordWriter::setBoxes() {
  const auto boxOf = [](const Piece& piece) {
    const BXFixedPoint a = toFixed(piece.run->pointAt(piece.start, piece.bottom));
    const BXFixedPoint b = toFixed(piece.run->pointAt(piece.end, piece.top));
    return BXFixedRect{std::min(a.h, b.h), std::max(a.v, b.v), std::max(a.h, b.h), std::min(a.v, b.v)};
  };
  word_.box = boxOf(pieces_[0]);
  if (pieces_.size() == 1) return;
  Vector<PDWordBox> boxes;
  for (const Piece& piece : std::span(pieces_).subspan(1)) boxes.push_back({boxOf(piece), piece.firstByte});
  word_.boxes = list.pool.PDWordStrPoolAdd(boxes.data(), boxes.size());
}

void WordWriter::PDWordQuadsFromBoxes() {
  Vector<PDWordQuadNode> nodes;
  // Takes a copy of each piece, since the swaps for right-to-left words must not change pieces_.
  // Swapping both pairs turns the quad by half a turn, so its corners follow the reading
  // direction. Unlike setBoxes, this puts the first piece into the pool as well.
  for (Piece piece : pieces_) {
    if (word_.attrEx2 & kPDWordRightToLeft) {
      std::swap(piece.start, piece.end);
      std::swap(piece.top, piece.bottom);
    }
    const auto corner = [&](float along, float across) { return toFixed(piece.run->pointAt(along, across)); };
    nodes.push_back({{corner(piece.start, piece.top), corner(piece.end, piece.top),
                      corner(piece.start, piece.bottom), corner(piece.end, piece.bottom)},
                     piece.firstByte});
  }
  word_.box = PDWordBoxFromQuads(nodes);
  word_.quads = list.pool.PDWordStrPoolAdd(nodes.data(), nodes.size());
}

void WordWriter::PDWordStoreWord() {
  // A word without pieces has no place on the page, and so is kept without the crop test.
  if (!pieces_.empty()) {
    word_.quadCount = static_cast<uint8_t>(pieces_.size());
    if (word_.isRotated())
      PDWordQuadsFromBoxes();
    else
      setBoxes();
    // A word outside the crop box is not stored and uses up no serial number, but the last stored
    // word may still need to know what separated the two.
    if (!BXFixedRectOverlap(&word_.box, &cropBox_)) {
      if (!list.words.empty()) passOnSeparator(word_, list.words.back());
      return;
    }
  }
  word_.chars = list.pool.PDWordStrPoolAdd(chars_, word_.length);
  word_.attrEx |= PDWordCheckOffsets({offsets_, word_.length});
  // Without offset information nothing may point to a table of offsets, so the irregular mark is
  // taken back. Otherwise only irregular words store an offset for each byte.
  if (finder.options.noCharOffsetInfo) {
    word_.attrEx &= ~kPDWordIrregularOffsets;
  } else {
    word_.attrEx |= kPDWordHasOffsetInfo;
    if (word_.hasIrregularOffsets()) word_.byteOffsets = list.pool.PDWordStrPoolAdd(offsets_, word_.length);
  }
  // Taken before the word is added, so it equals the word's index in the list at this time.
  word_.serial = static_cast<uint32_t>(list.words.size());
  list.hasOptionalContent |= word_.ocTag != 0;
  list.words.push_back(word_);
}

}  // namespace tovk
