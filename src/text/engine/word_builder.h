/* Splits text into words for word finders of versions 3 and 4.
 *
 * Runs are collected until their line ends. A line with right-to-left text, or one that was drawn out of
 * order, is put into reading order (line_order.h); after that the line is "settled". A scan over the
 * settled characters decides after each whether a word ends (breaks.cpp), and writes the words. The scan
 * stays one character behind, since a hyphen may join two lines. */
#pragma once

#include "text/engine/word_writer.h"

namespace tovk {

class WordBuilder : public WordEngine {
 public:
  explicit WordBuilder(WordWriter& writer);

  void addRun(size_t first) override;
  void finish() override;
  /* Writes the complete words without waiting for the end of the line, unless the line needs reordering. */
  void takeFinishedWords();

 private:
  /* The state of the current line, which is not settled yet. */
  struct Line {
    size_t start = 0;
    size_t runCount = 0;
    bool hasRightToLeft = false;
    bool stepsBack = false;
  };

  /* ---- Lines (word_builder.cpp) ---- */
  bool markDelimiters(std::span<PDTextRunChar> characters) const;
  bool relateToLastRun(size_t first);
  void settleLine(size_t end);
  void takeWords(size_t end);

  /* ---- Breaks (breaks.cpp) ---- */
  /* Whether a structure element owns the run. Such text is drawn in reading order, and its hyphens are
   * hard hyphens, which never join lines. */
  bool isTagged(const PDTextRun& run) const { return inStructureOrder_ && !run.isArtifact; }
  size_t nextSolid(size_t at);
  uint32_t flagsUpToNextSolid(size_t at);
  void decideBreak(size_t at);
  bool dropDuplicate(size_t at);
  void testGap(size_t at);
  void dropOverlappedSpace(size_t at);
  void normalizeThai(size_t at);
  void applyClass(size_t at);
  bool hyphenJoins(size_t at);
  void join(size_t at);
  bool punctuationStaysInWord(size_t at);
  void applyNeighbor(PDTextRunChar& character, PDTextRunChar& next) const;

  WordWriter& writer_;
  RunChain& chain_;
  Vector<PDTextRunChar>& chars_;
  const PDWordFinderOptionsRec& options_;
  const bool inStructureOrder_;

  Line line_;
  size_t wordStart_ = 0;
  size_t scan_ = 0;
  size_t nextSolid_ = 0; /* the last result of nextSolid */
  bool afterForcedBreak_ = false;
};

}  // namespace tovk
