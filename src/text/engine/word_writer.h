/* Turns the characters between two word breaks into a PDWordRec, and appends that to a WordList. The
 * record gets the word's text, in the word finder's output encoding, and its boxes, styles and attributes.
 * It also gets the word's character offsets, which count the bytes of the strings that the page has shown
 * before.
 *
 * The classes that decide where words break, WordBuilder and LegacyEngine, both write their words with
 * this class. */
#pragma once

#include "text/engine/runs.h"
#include "text/words/word_list.h"

namespace tovk {

class WordWriter {
 public:
  /* Words entirely outside `cropBox` (in page space) are left out. `unicode` forces Unicode output,
   * whatever the finder's encoding. */
  WordWriter(PDWordFinderRec& finder, WordList& list, const BXFixedRect& cropBox, bool unicode = false);
  ~WordWriter();

  /* Appends the characters to `list` as a word, skipping those with the flag kDropped. `ending` has the
   * RunCharFlag bits that describe the break after the word. Text of more than `longestWord` bytes is
   * split into several words. */
  void write(std::span<const PDTextRunChar> characters, uint32_t ending);

  PDWordFinderRec& finder;
  WordList& list;
  RunChain& chain;

 private:
  /* One character in the finder's output encoding. */
  struct Encoded {
    uint8_t bytes[4];
    uint8_t length;
    uint8_t encFlags;
  };
  /* A part of the word that lies on one line and has one writing direction; it becomes one box or quad.
   * The four edges are in page space, rotated so that the writing direction of `run` is the x axis:
   * `start` and `end` are x values, `bottom` and `top` are y values. `firstByte` is the index in the
   * word's text at which the part begins. */
  struct Piece {
    const PDTextRun* run;
    float start, end, bottom, top;
    uint16_t firstByte;
  };

  size_t writeOne(std::span<const PDTextRunChar> characters, uint32_t ending);
  void begin(const PDTextRunChar& first);
  Encoded encodeAsBytes(const PDTextRunChar& character) const;
  void addBytes(const PDTextRunChar& character, const PDTextRun& run, const Encoded& encoded);
  void PDWordBoxStart(const PDTextRunChar& character, const PDTextRun& run);
  void PDWordExtendBox(const PDTextRunChar& character, const PDTextRun& run);
  void PDWordBoxesForRun(const PDTextRunChar& character, const PDTextRun& run, bool newPiece);
  void PDWordStyleTransition(uint32_t style);
  void setEnding(const PDTextRunChar& last, uint32_t ending);
  void setBoxes();
  void PDWordQuadsFromBoxes();
  void PDWordStoreWord();

  const BXFixedRect cropBox_;
  const bool unicode_;
  bool owesLineBreak_ = false; /* the next word gets the line break of the last one */

  /* The remaining members hold the word that is being written. */
  PDWordRec word_;
  PDStyleRec* lastStyle_ = nullptr;
  Vector<Piece> pieces_;
  PDWordChar chars_[longestWord];
  ByteOffsets offsets_[longestWord];
};

}  // namespace tovk
