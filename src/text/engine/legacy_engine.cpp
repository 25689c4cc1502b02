#include "text/engine/legacy_engine.h"

#include "text/finder/finder.h"

namespace tovk {

LegacyEngine::LegacyEngine(WordWriter& writer)
    : writer_(writer),
      chain_(writer.chain),
      chars_(writer.chain.chars),
      isOldVariant_(writer.finder.version == 1 || writer.finder.variant < 2),
      countsOwnOffsets_(!(writer.finder.creationFlags & kPDWordFinderShownOffsets)) {}

/* ---- Lines ---- */

void LegacyEngine::PDWordBuildAddRun(size_t first) {
  /* A string that is only a carriage return makes no run, but counts in the character offsets. */
  if (first + 1 == chars_.size() && WordCharIsLineBreak(first) &&
      (chars_[first].has(kWithoutText) || WordCharIsSpace(first))) {
    chars_.pop_back();
    chain_.runs.pop_back();
    ++pendingOffsets_;
    return;
  }
  if (first == wordStart_) return;
  const PDTextRun &run = chain_.runs.back(), &last = chain_.runs.end()[-2];
  countScriptRun(last, run);
  if (!onDifferentLines(last, run)) return;
  if (chars_[first - 1].is(kCharHyphen | kCharSoftHyphen)) {
    chars_[first - 1].flags |= kJoins;
    if (hyphenJoinsLines(first)) return;
  }
  flush(first);
}

void LegacyEngine::finish() { flush(chars_.size()); }

/* Counts the cases where `run` lies just above the preceding run and one of the two is a single character,
 * as with an accent or a superscript. Two cases indicate a producer that draws words in fragments. */
void LegacyEngine::countScriptRun(const PDTextRun& last, const PDTextRun& run) {
  if (last.orientation != Orientation::rightward || run.orientation != Orientation::rightward) return;
  const bool isRaised = run.bottom > last.top && run.bottom < last.bottom + 3 * run.height();
  if (isRaised && (run.count == 1 || last.count == 1) && ++scriptRuns_ >= 2) writer_.list.hasFragments = true;
}

/* Returns whether the hyphen just before index `first` continues its word in the new run. That run must lie
 * lower on the page, and the hyphen must not be the second of two. */
bool LegacyEngine::hyphenJoinsLines(size_t first) const {
  const bool isDash = first - 1 > wordStart_ && chars_[first - 2].is(kCharHyphen);
  return !writer_.list.hasFragments && !isDash && chain_.runs.back().bottom < chain_.runs.end()[-2].bottom;
}

/* Splits the pending line, which ends before the character at index `end`, into words. */
void LegacyEngine::flush(size_t end) {
  lineEnd_ = end;
  gapSum_ = 0;
  gapCount_ = 0;
  for (size_t at = wordStart_; at < end; ++at)
    if (isOverlappedSpace(at)) chars_[at].flags |= kDropped;

  const size_t wordsBefore = writer_.list.words.size();
  for (size_t at = wordStart_; at < end; ++at) {
    const bool endsRun = at + 1 < end && chars_[at + 1].run != chars_[at].run;
    if (endsRun) {
      gapSum_ += chain_.runOf(chars_[at + 1]).start - chain_.runOf(chars_[at]).end;
      ++gapCount_;
    }
    if (WordCharIsSpace(at)) {
      writeWord(at, kSpaceBreak);
      offset_ += chars_[at].byteCount;
      wordStart_ = at + 1;
    } else if (at + 1 < end && !chars_[at + 1].isContinuation() && !WordCharIsSpace(at + 1)) {
      if (const uint32_t ending = endsRun ? breakBetweenRuns(at) : breakInRun(at)) writeWord(at + 1, ending);
    }
  }
  writeWord(end, kBreak | kLineEnds);
  if (writer_.list.words.size() == wordsBefore) return;
  writer_.list.words.back().attr |= kPDWordBeforeLineBreak;
  writer_.list.words.back().attrEx |= kPDWordLastOnLine;
}

void LegacyEngine::writeWord(size_t end, uint32_t ending) {
  const std::span word = std::span(chars_).subspan(wordStart_, end - wordStart_);
  wordStart_ = end;
  if (word.empty()) return;
  if (countsOwnOffsets_) {
    if (isOldVariant_) offset_ += std::exchange(pendingOffsets_, 0);
    uint32_t codeOffset = offset_;
    for (PDTextRunChar& character : word) {
      if (!character.isContinuation()) codeOffset = offset_;
      character.offset = codeOffset;
      offset_ += character.byteCount;
    }
    offset_ += std::exchange(pendingOffsets_, 0);
  }
  writer_.write(word, ending);
}

/* ---- Characters ---- */

/* Returns whether the character's font is a simple font without ToUnicode, whose glyph names give the
 * text. */
bool LegacyEngine::hasNamedGlyphs(size_t at) const {
  return chain_.runOf(chars_[at]).fontInfo->readsByName();
}

bool LegacyEngine::WordCharIsLineBreak(size_t at) const {
  return chars_[at].sourceCode == '\r' && hasNamedGlyphs(at);
}

bool LegacyEngine::WordCharIsSpace(size_t at) const {
  const PDTextRunChar& character = chars_[at];
  if (character.has(kDropped)) return false;
  if (!hasNamedGlyphs(at)) return character.is(kCharSpace);
  return chain_.runOf(character).fontInfo->PDWordFontInfoIsSpaceCode(character.sourceCode) ||
         (isOldVariant_ && WordCharIsLineBreak(at) && character.has(kWithoutText));
}

bool LegacyEngine::isPunctuation(size_t at) const {
  const PDTextRunChar& character = chars_[at];
  if (character.has(kDropped)) return false;
  return hasNamedGlyphs(at) ? chain_.runOf(character).fontInfo->isPunctuationCode(character.sourceCode)
                            : character.is(kCharWordDelimiter);
}

/* Whether the character forms a word by itself, as an ideograph does. */
bool LegacyEngine::standsAlone(size_t at) const {
  return !hasNamedGlyphs(at) &&
         !chars_[at].is(kCharLetter | kCharDigit | kCharPunctuation | kCharHyphen | kCharSpace);
}

/* Returns whether the character is a space that negative character spacing has closed up. */
bool LegacyEngine::isOverlappedSpace(size_t at) const {
  return at > wordStart_ && at + 1 < lineEnd_ && chars_[at - 1].run == chars_[at + 1].run &&
         chain_.runOf(chars_[at]).charSpacing < 0 && hasNamedGlyphs(at) && WordCharIsSpace(at) &&
         PDTextRunOverlapsNext(chars_[at - 1], chars_[at], chars_[at + 1]);
}

bool LegacyEngine::isInsideNumber(size_t at) const {
  const bool endsRun = chars_[at + 1].run != chars_[at].run;
  return chars_[at].is(kCharComma | kCharFullStop) && at > 0 && chars_[at - 1].run == chars_[at].run &&
         chars_[at - 1].is(kCharDigit) && (endsRun ? hasNamedGlyphs(at) : chars_[at + 1].is(kCharDigit));
}

/* ---- Breaks: breakInRun and breakBetweenRuns return the flags of the break after a character, or 0 ---- */

/* Returns whether character spacing leaves a gap of a quarter of an average advance after the character. */
bool LegacyEngine::PDTextRunGapBeyond(size_t at) const {
  const PDTextRun& run = chain_.runOf(chars_[at]);
  return run.charSpacing > 0 && chars_[at + 1].run == chars_[at].run &&
         chars_[at + 1].position >= chars_[at].end() + run.averageAdvance / 4;
}

uint32_t LegacyEngine::breakInRun(size_t at) const {
  constexpr uint32_t cut = kWordEnds | kCutInString;
  if (standsAlone(at) || standsAlone(at + 1)) return cut;
  if (!isPunctuation(at) || isInsideNumber(at)) return PDTextRunGapBeyond(at) ? cut | kSpaceBreak : 0;
  const bool goesOn = hasNamedGlyphs(at) && (at == wordStart_ || isPunctuation(at + 1));
  return goesOn ? 0 : cut;
}

/* Returns whether run `b` begins close enough to the end of run `a` to continue its word. */
bool LegacyEngine::PDWordAssemblyIsContinuation(const PDTextRun& a, const PDTextRun& b) const {
  const float gap = positionIn(a, b, b.start) - a.end;
  if (gap <= -a.averageAdvance) return false;
  return gap < a.averageAdvance / 4 || (a.count == 1 && b.count == 1 && gap <= PDWordAssemblyMeanGap() / 2);
}

uint32_t LegacyEngine::breakBetweenRuns(size_t at) const {
  const PDTextRun &a = chain_.runOf(chars_[at]), &b = chain_.runOf(chars_[at + 1]);
  if (chars_[at].has(kJoins)) return 0;
  if (!PDWordAssemblyIsContinuation(a, b))
    return kSpaceBreak | (isPunctuation(at) ? uint32_t{kCutInString} : 0);
  if (std::abs(a.bottom - b.bottom) > a.height() / 8 && a.hasDirectionOf(b)) return kWordEnds;
  if (a.ocTag != b.ocTag) return kWordEnds;
  const bool fontEndsWord =
      hasNamedGlyphs(at) ? b.fontInfo->isType0() : b.fontInfo->hasToUnicode() || !b.fontInfo->isType0();
  if (a.fontInfo != b.fontInfo && fontEndsWord) return kWordEnds | kCutInString;
  return breakInRun(at);
}

}  // namespace tovk
