/* Turns the characters between two word breaks into a word of a WordList: its bytes in the finder's
 * encoding, its offsets, boxes, styles and attributes. WordBuilder and LegacyEngine both use this. */
#pragma once

#include "text/engine/runs.h"
#include "text/words/word_list.h"

namespace tovk {

class WordWriter {
 public:
  /* Words entirely outside `cropBox` are left out. `unicode` forces Unicode output, whatever the finder's
   * encoding. */
  WordWriter(PDWordFinderRec& finder, WordList& list, const BXFixedRect& cropBox, bool unicode = false);
  ~WordWriter();

  /* Appends the characters as a word, skipping those with kDropped. `ending` has the RunCharFlag bits of
   * the break after it. Text longer than longestWord is split into several words. */
  void write(std::span<const PDTextRunChar> characters, uint32_t ending);

  PDWordFinderRec& finder;
  WordList& list;
  RunChain& chain;

 private:
  struct Encoded {
    uint8_t bytes[4];
    uint8_t length;
    uint8_t encFlags;
  };
  /* A part of the word with one direction and on one line, in the coordinates of `run`. */
  struct Piece {
    const PDTextRun* run;
    float start, end, bottom, top;
    uint16_t firstByte;
  };

  size_t writeOne(std::span<const PDTextRunChar> characters, uint32_t ending);
  void begin(const PDTextRunChar& first);
  Encoded encodeAsBytes(const PDTextRunChar& character) const;
  void addBytes(const PDTextRunChar& character, const PDTextRun& run, const Encoded& encoded);
  void addPlace(const PDTextRunChar& character, const PDTextRun& run, bool newPiece);
  void PDWordStyleTransition(uint32_t style);
  void setEnding(const PDTextRunChar& last, uint32_t ending);
  void setBoxes();
  void setQuads();
  void PDWordStoreWord();

  const BXFixedRect cropBox_;
  const bool unicode_;

  /* The word that is being written. */
  PDWordRec word_;
  PDStyleRec* lastStyle_ = nullptr;
  Vector<Piece> pieces_;
  PDWordChar chars_[longestWord];
  ByteOffsets offsets_[longestWord];
};

}  // namespace tovk
