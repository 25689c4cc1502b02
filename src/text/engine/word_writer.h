/* Turns the characters between two breaks into a word of the list: its bytes in the finder's encoding, its
 * offsets, boxes, styles and attributes. Both engines end here. */
#pragma once

#include "text/engine/runs.h"
#include "text/words/word_list.h"

namespace tovk {

class WordWriter {
 public:
  /* Words that do not meet `cropBox` are left out. With `unicode` the finder's own encoding is overruled. */
  WordWriter(PDWordFinderRec& finder, WordList& list, const BXFixedRect& cropBox, bool unicode = false);
  ~WordWriter();

  /* Dropped characters are passed over. `ending` has the RunCharFlag bits of the break. What is too long for
   * one word becomes several. */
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
  /* A stretch of the word in one direction and on one line, in the frame of `run`. */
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
