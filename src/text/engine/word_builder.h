/* Splits text into words for word finders of versions 3 and 4.
 *
 * Runs (shown strings, see runs.h) are collected until their line ends. A line that has right-to-left
 * text, or was drawn out of order, is then put into reading order (line_order.h). A line whose order is
 * final is called "settled". A scan over the settled characters decides after each one whether a word ends
 * there (breaks.cpp), and writes the words. The scan leaves the last settled character for later, since a
 * hyphen may join two lines. */
#pragma once

#include "text/engine/word_writer.h"

namespace tovk {

class WordBuilder : public WordEngine {
 public:
  explicit WordBuilder(WordWriter& writer);

  void PDWordBuildAddRun(size_t first) override;
  void finish() override;
  /* Writes the complete words without waiting for the end of the line, unless the line needs reordering. */
  void takeFinishedWords();

 private:
  /* The state of the current line, which is not settled yet. */
  struct Line {
    size_t start = 0;
    size_t runCount = 0;
    bool hasRightToLeft = false;
    bool stepsBack = false; /* a run begins clearly before the end of the previous one */
  };

  /* ---- Lines (word_builder.cpp) ---- */
  bool isJoiner(size_t at) const;
  bool markDelimiters(std::span<PDTextRunChar> characters) const;
  bool relateToLastRun(size_t first);
  bool continuesAccentedLetter(size_t first) const;
  bool repeatsLine(size_t first) const;
  void shareSpaces();
  Vector<size_t> findCells(size_t end, bool goesLeft) const;
  size_t reorderBlocks(size_t end);
  void nameTatweels(std::span<PDTextRunChar> line);
  void settleLine(size_t end);
  void takeWords(size_t end);

  /* ---- Accented letters in two parts (accents.cpp) ---- */
  char32_t composed(const PDTextRunChar& first, const PDTextRunChar& second) const;
  size_t composeAccents(size_t end);

  /* ---- Breaks (breaks.cpp) ---- */
  /* Whether a structure element owns the run. Such text is taken to be drawn in reading order, and a
   * hyphen in it never joins the halves of a word across lines. */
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
  void applyNeighbor(size_t at);

  WordWriter& writer_;
  RunChain& chain_;
  Vector<PDTextRunChar>& chars_;
  const PDWordFinderOptionsRec& options_;
  const bool inStructureOrder_;

  Line line_;
  size_t wordStart_ = 0; /* index in chars_ of the first character that is not yet in a word */
  size_t scan_ = 0;      /* index in chars_ of the next character to decide on */
  size_t nextSolid_ = 0; /* index in chars_ that nextSolid returned last */
  bool afterForcedBreak_ = false;
};

}  // namespace tovk
