/* The engine of versions 1 and 2, for clients that stored word numbers or offsets made by it.
 *
 * It cuts one line at a time, in the order of the content, and reorders nothing. In a simple font without
 * ToUnicode it knows spaces and punctuation by their glyph names, in any other by their class. Unless
 * kPDWordFinderShownOffsets is set, offsets count the bytes of words and of the spaces between them. */
#pragma once

#include "text/engine/word_writer.h"

namespace tovk {

class LegacyEngine : public WordEngine {
 public:
  explicit LegacyEngine(WordWriter& writer);

  void addRun(size_t first) override;
  void finish() override;

 private:
  void countScriptRun(const PDTextRun& last, const PDTextRun& run);
  bool hyphenJoinsLines(size_t first) const;
  void flush(size_t end);
  void writeWord(size_t end, uint32_t ending);

  bool hasNamedGlyphs(size_t at) const;
  bool isSpace(size_t at) const;
  bool isPunctuation(size_t at) const;
  bool standsAlone(size_t at) const;
  bool isOverlappedSpace(size_t at) const;
  bool isInsideNumber(size_t at) const;
  bool PDTextRunGapBeyond(size_t at) const;
  bool PDWordAssemblyIsContinuation(const PDTextRun& a, const PDTextRun& b) const;
  uint32_t breakInRun(size_t at) const;
  uint32_t breakBetweenRuns(size_t at) const;

  WordWriter& writer_;
  RunChain& chain_;
  Vector<PDTextRunChar>& chars_;
  const bool isOldVariant_;
  const bool countsOwnOffsets_;

  size_t wordStart_ = 0;
  size_t lineEnd_ = 0; /* while a line is cut */
  float gapSum_ = 0;   /* between the runs of the line so far */
  uint32_t gapCount_ = 0;
  uint32_t offset_ = 0;
  uint32_t pendingOffsets_ = 0; /* carriage returns that were strings of their own */
  int scriptRuns_ = 0;
};

}  // namespace tovk
