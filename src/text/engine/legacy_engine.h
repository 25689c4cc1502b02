/* Splits text into words for word finders of versions 1 and 2. This engine is kept for clients that stored
 * the word numbers or character offsets of those versions.
 *
 * The engine splits one line at a time, in content order, and reorders nothing. It recognizes spaces and
 * punctuation by glyph name in a simple font without ToUnicode, and by character class in other fonts.
 *
 * A character offset is a position in the page's text. Here it counts the bytes of the preceding words and
 * of the spaces between them; with kPDWordFinderShownOffsets, the bytes of the strings shown before. */
#pragma once

#include "text/engine/word_writer.h"

namespace tovk {

class LegacyEngine : public WordEngine {
 public:
  explicit LegacyEngine(WordWriter& writer);

  void PDWordBuildAddRun(size_t first) override;
  void finish() override;

 private:
  void countScriptRun(const PDTextRun& last, const PDTextRun& run);
  bool hyphenJoinsLines(size_t first) const;
  void flush(size_t end);
  void writeWord(size_t end, uint32_t ending);

  /* In all of these, `at` is an index into `chars_`. */
  bool hasNamedGlyphs(size_t at) const;
  bool WordCharIsLineBreak(size_t at) const;
  bool WordCharIsSpace(size_t at) const;
  bool isPunctuation(size_t at) const;
  bool standsAlone(size_t at) const;
  bool isOverlappedSpace(size_t at) const;
  bool isInsideNumber(size_t at) const;
  bool PDTextRunGapBeyond(size_t at) const;
  float PDWordAssemblyMeanGap() const { return gapSum_ / static_cast<float>(gapCount_); }
  bool PDWordAssemblyIsContinuation(const PDTextRun& a, const PDTextRun& b) const;
  uint32_t breakInRun(size_t at) const;
  uint32_t breakBetweenRuns(size_t at) const;

  WordWriter& writer_;
  RunChain& chain_;
  Vector<PDTextRunChar>& chars_;
  const bool isOldVariant_;     /* a carriage return without text separates words, as in version 1 */
  const bool countsOwnOffsets_; /* false with kPDWordFinderShownOffsets */

  size_t wordStart_ = 0;
  size_t lineEnd_ = 0; /* index past the last character of the line that `flush` is splitting */
  float gapSum_ = 0;   /* sum of the gaps between the line's runs so far */
  uint32_t gapCount_ = 0;
  uint32_t offset_ = 0;
  uint32_t pendingOffsets_ = 0; /* carriage returns shown as separate strings, not yet added to offset_ */
  int scriptRuns_ = 0;          /* the cases that countScriptRun has found */
};

}  // namespace tovk
